import { EVENT_ID, OBJECT_ID, ORG_ID, UUID } from "@quillmere/schema/ids.ts";
import { isWhyTarget } from "@quillmere/schema/why.ts";
import { type Destination, isDestination } from "./destinations.ts";
import { formQuery } from "./form-query.ts";
import { isSettingsSection, type SettingsSection } from "./settings-sections.ts";

/** The longest repository folder that a path may name. */
const MAX_ROOT = 1_024;

/** What a New session screen starts with. */
export interface NewSessionFields {
  prompt?: string;
  /** "owner/name" */
  repository?: string;
  /** An absolute folder. */
  path?: string;
  /** An issue's UUID. */
  issue?: string;
}

/**
 * A screen and its object. Optional fields are absent, never empty. `event` is the message or the
 * comment that the screen opens at.
 */
export type Route =
  | { kind: Exclude<Destination, "wendrel"> | "setup" }
  | { kind: "wendrel"; question?: string }
  | { kind: "person" | "doc" | "project" | "team" | "view"; id: string }
  | { kind: "session" | "issue"; id: string; event?: string }
  | { kind: "shared-session"; owner: string; id: string; event?: string }
  | { kind: "commit"; target: string; root?: string }
  | { kind: "settings"; section?: SettingsSection }
  | ({ kind: "new" } & NewSessionFields)
  | { kind: "make-team"; team?: string }
  | { kind: "local-repositories"; workspace?: string };

export type RouteKind = Route["kind"];

/** A folder of this or another machine: "/…", or a drive letter with its colon and a slash. */
export function isAbsolutePath(path: string): boolean {
  return /^(?:\/|[A-Za-z]:[/\\])/.test(path);
}

/** What an in-app link points at. */
export type HrefTarget =
  | { kind: "route"; route: Route }
  /** A page that only the web app has: a path that begins with "/", with its query. */
  | { kind: "web"; path: string }
  | { kind: "external"; url: string };

/** The path of a screen, in the vocabulary of the web app. */
export function hrefFor(route: Route): string {
  switch (route.kind) {
    case "session":
      return `/sessions/${encodeURIComponent(route.id)}${eventQuery(route.event)}`;
    case "issue":
      return `/issues/${encodeURIComponent(route.id)}${eventQuery(route.event)}`;
    case "shared-session": {
      const path = [route.owner, route.id].map(encodeURIComponent).join("/");
      return `/shared-sessions/${path}${eventQuery(route.event)}`;
    }
    case "person":
      return `/people/${encodeURIComponent(route.id)}`;
    case "doc":
      return `/knowledge/${encodeURIComponent(route.id)}`;
    case "project":
    case "team":
    case "view":
      return `/${route.kind}s/${encodeURIComponent(route.id)}`;
    case "settings":
      return route.section ? `/settings/${route.section}` : "/settings";
    case "wendrel":
      return `/wendrel${formQuery({ q: route.question })}`;
    case "commit":
      return `/commit${formQuery({ target: route.target, root: route.root })}`;
    case "new": {
      const { prompt, repository, path, issue } = route;
      return `/new${formQuery({ prompt, repository, path, issue })}`;
    }
    case "make-team":
      return `/make-team${formQuery({ team: route.team })}`;
    case "local-repositories":
      return `/local-repositories${formQuery({ workspace: route.workspace })}`;
    default:
      return `/${route.kind}`;
  }
}

/** Never fails: whatever is no screen of the app counts as a page of the web app. */
export function targetForHref(href: string): HrefTarget {
  if (/^[a-z][a-z0-9+.-]*:/i.test(href)) return { kind: "external", url: href };
  const queryAt = href.indexOf("?");
  const path = (queryAt < 0 ? href : href.slice(0, queryAt)).split("#")[0] ?? "";
  const query = queryAt < 0 ? "" : href.slice(queryAt + 1);
  const segments = path.split("/").filter((segment) => segment !== "");
  const route = routeOf(segments, new URLSearchParams(query));
  if (route) return { kind: "route", route };
  if (!path.startsWith("/")) return { kind: "web", path: `/${path}` };
  return { kind: "web", path: query ? `${path}?${query}` : path };
}

export function routeForHref(href: string): Route {
  const target = targetForHref(href);
  return target.kind === "route" ? target.route : { kind: "home" };
}

export function eventQuery(event: string | undefined): string {
  return event ? `?event=${encodeURIComponent(event)}` : "";
}

/** The event that a query opens a screen at, as the route's field. */
export function eventOf(query: URLSearchParams): { event?: string } {
  const event = query.get("event");
  return event && EVENT_ID.test(event) ? { event } : {};
}

function routeOf(segments: string[], query: URLSearchParams): Route | undefined {
  const [head, id, ...rest] = segments;
  if (head === undefined) return { kind: "home" };
  if (head === "settings") {
    return rest.length === 0 && isSettingsSection(id)
      ? { kind: "settings", section: id }
      : { kind: "settings" };
  }
  if (id === undefined) return screenRoute(head, query);
  if (!OBJECT_ID.test(id)) return undefined;
  if (head === "shared-sessions") {
    const [session] = rest;
    if (rest.length !== 1 || !session || !OBJECT_ID.test(session)) return undefined;
    return { kind: "shared-session", owner: id, id: session, ...eventOf(query) };
  }
  return rest.length === 0 ? objectRoute(head, id, query) : undefined;
}

function objectRoute(head: string, id: string, query: URLSearchParams): Route | undefined {
  switch (head) {
    case "sessions": {
      const sid = query.get("sid");
      return { kind: "session", id: sid && OBJECT_ID.test(sid) ? sid : id, ...eventOf(query) };
    }
    case "issues":
      return { kind: "issue", id, ...eventOf(query) };
    case "people":
      return { kind: "person", id };
    case "knowledge":
      return { kind: "doc", id };
    case "projects":
      return { kind: "project", id };
    case "teams":
      return { kind: "team", id };
    case "views":
      return { kind: "view", id };
    default:
      return undefined;
  }
}

function screenRoute(head: string, query: URLSearchParams): Route | undefined {
  switch (head) {
    case "commit": {
      const target = query.get("target");
      const root = query.get("root");
      if (!isWhyTarget(target)) return { kind: "home" };
      const isFolder = root !== null && root.length <= MAX_ROOT && isAbsolutePath(root);
      return isFolder ? { kind: "commit", target, root } : { kind: "commit", target };
    }
    case "setup":
      return { kind: "setup" };
    case "make-team": {
      const team = query.get("team");
      return team && ORG_ID.test(team) ? { kind: "make-team", team } : { kind: "make-team" };
    }
    case "local-repositories": {
      const workspace = query.get("workspace");
      const isKnown = workspace === "personal" || (workspace !== null && ORG_ID.test(workspace));
      return isKnown ? { kind: "local-repositories", workspace } : { kind: "local-repositories" };
    }
    case "wendrel": {
      const question = query.get("q")?.trim();
      return question ? { kind: "wendrel", question } : { kind: "wendrel" };
    }
    case "new": {
      const issue = query.get("issue");
      const texts = (["prompt", "repository", "path"] as const).flatMap((name) => {
        const value = query.get(name);
        return value ? [[name, value]] : [];
      });
      const fields: NewSessionFields = Object.fromEntries(texts);
      return issue && UUID.test(issue)
        ? { kind: "new", ...fields, issue }
        : { kind: "new", ...fields };
    }
    default:
      return isDestination(head) ? { kind: head } : undefined;
  }
}
