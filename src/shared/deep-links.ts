import { OBJECT_ID, ORG_ID, UUID } from "@quillmere/schema/ids.ts";
import { isWhyTarget } from "@quillmere/schema/why.ts";
import { isDestination } from "./destinations.ts";
import { formQuery } from "./form-query.ts";
import { isAbsolutePath, type NewSessionFields, type Route } from "./routes.ts";
import { isSettingsSection } from "./settings-sections.ts";

export const DEEP_LINK_SCHEME = "quillmere";

/** Lengths in UTF-16 units. */
const MAX_LINK = 16_384;
const MAX_WORKSPACE_LINK = 512;
const MAX_PROMPT = 8_000;
const MAX_PATH = 1_024;
const MAX_QUESTION = 4_000;

const REPOSITORY = /^[A-Za-z0-9_.-]{1,100}\/[A-Za-z0-9_.-]{1,100}$/;

/** Heads that name one object. The plural form needs an id behind it, else it is a destination. */
const OBJECT_HEADS = {
  session: "session",
  sessions: "session",
  person: "person",
  people: "person",
  project: "project",
  projects: "project",
  team: "team",
  teams: "team",
  view: "view",
  views: "view",
  issue: "issue",
  issues: "issue",
  doc: "doc",
} as const;

/** Heads that stand for one object even without an id, and then name nothing. */
const OBJECT_ONLY_HEADS = ["session", "person", "project", "team", "view", "issue", "doc"];

/**
 * The screen that a link names. A link comes from any web page: it only ever picks a screen, and
 * whatever lies outside the grammar names none.
 */
export function parseDeepLink(text: unknown): Route | null {
  const url = typeof text === "string" && text.length <= MAX_LINK ? schemeUrl(text) : null;
  if (!url) return null;
  const [head, ...rest] = segmentsOf(url).flatMap(decodedSegment);
  const query = url.searchParams;

  if (isObjectHead(head) && (rest.length > 0 || OBJECT_ONLY_HEADS.includes(head))) {
    const [id] = rest;
    return rest.length === 1 && id && OBJECT_ID.test(id) ? { kind: OBJECT_HEADS[head], id } : null;
  }
  if (head === "shared-session") {
    const [owner, id] = rest;
    const isWhole = rest.length === 2 && rest.every((segment) => OBJECT_ID.test(segment));
    return isWhole && owner && id ? { kind: "shared-session", owner, id } : null;
  }
  if (head === "settings" && rest.length === 1) {
    const [section] = rest;
    return isSettingsSection(section) ? { kind: "settings", section } : null;
  }
  return rest.length === 0 ? routeWithoutSegments(head, query) : null;
}

function routeWithoutSegments(head: string | undefined, query: URLSearchParams): Route | null {
  switch (head) {
    case undefined:
    case "open":
      return { kind: "home" };
    case "commit": {
      const target = query.get("target");
      return isWhyTarget(target) ? { kind: "commit", target } : null;
    }
    case "wendrel": {
      const question = query.get("q")?.trim().slice(0, MAX_QUESTION);
      return question ? { kind: "wendrel", question } : { kind: "wendrel" };
    }
    case "settings":
    case "setup":
      return { kind: head };
    case "new":
      return { kind: "new", ...newSessionFields(query) };
    default:
      return isDestination(head) ? { kind: head } : null;
  }
}

/** A field that fails its check is left out; the link as a whole still reads. */
function newSessionFields(query: URLSearchParams): NewSessionFields {
  const prompt = query.get("prompt");
  const repository = query.get("repository");
  const path = query.get("path");
  const issue = query.get("issue");
  return {
    ...(prompt?.trim() && { prompt: prompt.slice(0, MAX_PROMPT) }),
    ...(repository && REPOSITORY.test(repository) && { repository }),
    ...(path && path.length <= MAX_PATH && isAbsolutePath(path) && { path }),
    ...(issue && UUID.test(issue) && { issue }),
  };
}

/** Reading the link gives the same route back, for every route that reading a link can give. */
export function deepLinkFor(route: Route): string {
  const link = `${DEEP_LINK_SCHEME}://${route.kind}`;
  switch (route.kind) {
    case "settings":
      return route.section ? `${link}/${encodeURIComponent(route.section)}` : link;
    case "wendrel":
      return link + formQuery({ q: route.question });
    case "session":
    case "issue":
    case "person":
    case "doc":
    case "project":
    case "team":
    case "view":
      return `${link}/${encodeURIComponent(route.id)}`;
    case "shared-session":
      return `${link}/${encodeURIComponent(route.owner)}/${encodeURIComponent(route.id)}`;
    case "commit":
      return link + formQuery({ target: route.target });
    case "new": {
      const { prompt, repository, path, issue } = route;
      return link + formQuery({ prompt, repository, path, issue });
    }
    default:
      return link;
  }
}

/** A link that names a Local workspace to show: a team's org id, or null for Personal. */
export function parseLocalWorkspaceLink(text: unknown): { orgId: string | null } | undefined {
  const url =
    typeof text === "string" && text.length <= MAX_WORKSPACE_LINK ? schemeUrl(text) : null;
  if (url?.search !== "" || url.hash !== "") return undefined;
  const [head, workspace, ...rest] = segmentsOf(url);
  if (head !== "local-workspace" || workspace === undefined || rest.length > 0) return undefined;
  if (workspace === "personal") return { orgId: null };
  return ORG_ID.test(workspace) ? { orgId: workspace } : undefined;
}

/** Hands a local-workspace link to `switchTo`. False for any other text. */
export function takeLocalWorkspaceLink(
  text: unknown,
  switchTo: (orgId: string | null) => void,
): boolean {
  const link = parseLocalWorkspaceLink(text);
  if (link) switchTo(link.orgId);
  return link !== undefined;
}

export function deepLinkFromArgv(argv: readonly string[]): string | undefined {
  return argv.find((argument) => argument.toLowerCase().startsWith(`${DEEP_LINK_SCHEME}:`));
}

function schemeUrl(text: string): URL | null {
  const url = URL.parse(text);
  return url?.protocol === `${DEEP_LINK_SCHEME}:` ? url : null;
}

/** The host counts as the first segment: "quillmere://session/abc" has two. */
function segmentsOf(url: URL): string[] {
  return [url.host, ...url.pathname.split("/")].filter((segment) => segment !== "");
}

function decodedSegment(segment: string): string[] {
  try {
    return [decodeURIComponent(segment)];
  } catch {
    return [];
  }
}

function isObjectHead(head: string | undefined): head is keyof typeof OBJECT_HEADS {
  return head !== undefined && Object.hasOwn(OBJECT_HEADS, head);
}
