import { UUID } from "@quillmere/schema/ids.ts";

/** Paths of one segment with a tab of their own, by the title of that tab. */
const VIEWS = {
  home: "Home",
  agents: "Agents",
  views: "Saved views",
  issues: "Issues",
  inbox: "Inbox",
  sessions: "Sessions",
  knowledge: "Knowledge",
  wendrel: "Wendrel",
  settings: "Settings",
  live: "Live",
  ask: "Ask",
  memory: "Memory",
  decisions: "Decisions",
  people: "People",
  projects: "Projects",
  teams: "Teams",
} as const;

/** What the tabs of each kind are called before their page says more; "" goes by the address. */
const VIEW_TITLES = {
  ...VIEWS,
  issue: "Issue",
  session: "Session",
  person: "Person",
  project: "Project",
  team: "Team",
  view: "View",
  new: "New tab",
  commit: "Commit",
  doc: "",
  page: "",
} as const;

export type TabKind = keyof typeof VIEW_TITLES;
export const KINDS = Object.keys(VIEW_TITLES);

/** Names a tab by what it shows: one object or list never has two tabs. */
export interface TabPlace {
  key: string;
  kind: TabKind;
}

/** Lists whose second segment names one of their objects. */
const OBJECTS = new Map<string | undefined, TabKind>([
  ["issues", "issue"],
  ["sessions", "session"],
  ["people", "person"],
  ["projects", "project"],
  ["teams", "team"],
  ["knowledge", "doc"],
]);

/** Layers of signing in. Their queries carry codes that must never be stored. */
const NOT_TABS = ["sign-in", "sign-up", "sign-out", "oauth-consent", "cli", "api"];

/** The lists that can show a saved view, and the parameter that names it. */
const SURFACES = ["issues", "sessions"];
const VIEW_PARAM = "view";

export const isViewId = (id: string | null | undefined): id is string => UUID.test(id ?? "");
export const viewTabKey = (id: string) => `view:${id}`;

/** The tab that a path belongs to; nothing for a path that is never a tab. */
export function classify(pathname: string, search: string): TabPlace | undefined {
  const segments = segmentsOf(pathname);
  const query = new URLSearchParams(search);
  const [head, id, rest] = segments;
  if (head === undefined || NOT_TABS.includes(head)) return undefined;
  if (id === undefined) return screenPlace(head, query);
  if (head === "views" && rest === undefined && isViewId(id)) {
    return { key: viewTabKey(id), kind: "view" };
  }
  if (head === "settings") return { key: "settings", kind: "settings" };
  if (head === "shared-sessions" && segments.length === 3) {
    return { key: `shared-session:${id}:${rest}`, kind: "session" };
  }
  const kind = OBJECTS.get(head);
  if (!kind) return pagePlace(segments);
  const isChanges = kind === "session" && rest === "changes" && segments.length === 3;
  return { key: `${kind}:${id}${isChanges ? ":changes" : ""}`, kind };
}

function screenPlace(head: string, query: URLSearchParams): TabPlace {
  const view = query.get(VIEW_PARAM);
  if (SURFACES.includes(head) && isViewId(view)) return { key: viewTabKey(view), kind: "view" };
  if (head === "new") {
    const tab = query.get("tab");
    return { key: tab ? `new:${tab}` : "new", kind: "new" };
  }
  const target = query.get("target");
  if (head === "commit" && target) return { key: `commit:${target}`, kind: "commit" };
  return isView(head) ? { key: head, kind: head } : pagePlace([head]);
}

const isView = (head: string): head is keyof typeof VIEWS => Object.hasOwn(VIEWS, head);

const pagePlace = (segments: string[]): TabPlace => ({
  key: `page:/${segments.join("/")}`,
  kind: "page",
});

export function classifyHref(href: string): TabPlace | undefined {
  const [path, search] = splitHref(href);
  return classify(path, search);
}

/** A path and its query, which begins with "?" or is empty. */
export function splitHref(href: string): [path: string, search: string] {
  const at = href.indexOf("?");
  return at < 0 ? [href, ""] : [href.slice(0, at), href.slice(at)];
}

/** What a tab is called before its page says more. */
export function defaultTitle({ kind, href }: { kind: TabKind; href: string }): string {
  const last = segmentsOf(splitHref(href)[0]).at(-1) ?? "";
  const reference = decoded(last);
  if (kind === "issue" && /^[a-z][a-z0-9]*-\d+$/i.test(reference)) return reference.toUpperCase();
  return VIEW_TITLES[kind] || (last ? last.charAt(0).toUpperCase() + last.slice(1) : "Page");
}

const segmentsOf = (path: string) => path.split("/").filter((segment) => segment !== "");

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
