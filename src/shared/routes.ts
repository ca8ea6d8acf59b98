import { OBJECT_ID } from "@quillmere/schema/ids.ts";
import { placeOf, type Route } from "@quillmere/schema/places.ts";
import { addressRest, readAddress } from "./place-address.ts";

/** What an in-app link points at. */
export type HrefTarget =
  | { kind: "route"; route: Route }
  /** A page that only the web app has: a path that begins with "/", with its query. */
  | { kind: "web"; path: string }
  | { kind: "external"; url: string };

/** The path of a screen, in the vocabulary of the web app. */
export const hrefFor = (route: Route): string =>
  `/${placeOf(route.kind).path}${addressRest("inPath", route)}`;

/** Never fails: whatever is no screen of the app counts as a page of the web app. */
export function targetForHref(href: string): HrefTarget {
  if (/^[a-z][a-z0-9+.-]*:/i.test(href)) return { kind: "external", url: href };
  const queryAt = href.indexOf("?");
  const [path = "", fragment] = (queryAt < 0 ? href : href.slice(0, queryAt)).split("#");
  const query = queryAt < 0 ? "" : href.slice(queryAt + 1);
  const segments = path.split("/").filter((segment) => segment !== "");
  const fields = new URLSearchParams(query);
  // Links into Knowledge name what they lead to behind the "#".
  if (fragment) fields.set("at", fragment);
  const route = routeOf(segments, fields);
  if (route) return { kind: "route", route };
  if (!path.startsWith("/")) return { kind: "web", path: `/${path}` };
  return { kind: "web", path: query ? `${path}?${query}` : path };
}

export function routeForHref(href: string): Route {
  const target = targetForHref(href);
  return target.kind === "route" ? target.route : { kind: "home" };
}

function routeOf([head, ...rest]: string[], query: URLSearchParams): Route | undefined {
  if (head === undefined) return { kind: "home" };
  const route = readAddress("inPath", head, rest, query);
  const sessionId = query.get("sid");
  // A session's page goes by its entity; the query names which of its sessions is meant.
  if (route?.kind === "session" && sessionId && OBJECT_ID.test(sessionId)) {
    return { ...route, id: sessionId };
  }
  if (route) return route;
  if (head === "settings") return { kind: "settings" };
  return head === "commit" && rest.length === 0 ? { kind: "home" } : undefined;
}
