import { UUID } from "@quillmere/schema/ids.ts";
import { isRouteKind, PLACES, ROUTE_KINDS, type RouteKind } from "@quillmere/schema/places.ts";
import { decoded } from "../links/hrefs.ts";

/** Pages that only the web app has, with a tab of their own. */
const WEB_PAGES = {
  live: { title: "Live", icon: "live" },
  ask: { title: "Ask", icon: "ask" },
  memory: { title: "Memory", icon: "memory" },
  decisions: { title: "Decisions", icon: "decisions" },
} as const;

export type TabKind = RouteKind | keyof typeof WEB_PAGES | "page";
export const KINDS: readonly string[] = [...ROUTE_KINDS, ...Object.keys(WEB_PAGES), "page"];

/** Names a tab by what it shows: one object or list never has two tabs. */
export interface TabPlace {
  key: string;
  kind: TabKind;
}

/** These paths of one segment are plain pages to the tabs that people have saved. */
const PLAIN_PAGES = ["commit", "setup", "make-team", "local-repositories"];

/** By the first segment of a path: what its second segment names. */
const OBJECTS = new Map<string, RouteKind>(
  (["issue", "session", "person", "project", "team", "doc"] as const).map((kind) => [
    PLACES[kind].path,
    kind,
  ]),
);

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
  const isList = isRouteKind(head) && PLACES[head].path === head && !PLAIN_PAGES.includes(head);
  return isList || isWebPage(head) ? { key: head, kind: head } : pagePlace([head]);
}

const isWebPage = (head: string): head is keyof typeof WEB_PAGES => Object.hasOwn(WEB_PAGES, head);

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

type ShownTab = Pick<TabPlace, "kind"> & { href: string };

/** What a tab is called before its page says more. */
export function defaultTitle(tab: ShownTab): string {
  const last = segmentsOf(splitHref(tab.href)[0]).at(-1) ?? "";
  const reference = decoded(last);
  const isReference = tab.kind === "issue" && /^[a-z][a-z0-9]*-\d+$/i.test(reference);
  if (isReference) return reference.toUpperCase();
  return lookOf(tab).title || (last ? last.charAt(0).toUpperCase() + last.slice(1) : "Page");
}

export const tabIcon = (tab: ShownTab) => lookOf(tab).icon;

function lookOf({ kind, href }: ShownTab) {
  const name = kind === "page" ? segmentsOf(splitHref(href)[0]).join("/") : kind;
  if (isRouteKind(name)) return PLACES[name];
  return isWebPage(name) ? WEB_PAGES[name] : ({ title: "", icon: "page" } as const);
}

const segmentsOf = (path: string) => path.split("/").filter((segment) => segment !== "");
