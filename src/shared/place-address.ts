import { placeOf, ROUTE_KINDS, type Route, type RouteKind } from "@quillmere/schema/places.ts";

/** Of the window's own paths, or of links, which come from any web page. */
type Side = "inPath" | "inLink";

/** The place that has this segment first in its addresses, with the rest of one. */
export function readAddress(
  side: Side,
  head: string,
  segments: readonly string[],
  query: URLSearchParams,
): Route | undefined {
  for (const kind of ROUTE_KINDS) {
    const { path, links } = placeOf(kind);
    const isMeant = side === "inPath" ? path === head : links.includes(head);
    const fields = isMeant && readFields(side, kind, segments, query);
    if (fields) return routeWith(kind, fields);
  }
  return undefined;
}

/** Undefined when a field is missing that must be there, or a segment names none. */
function readFields(
  side: Side,
  kind: RouteKind,
  segments: readonly string[],
  query: URLSearchParams,
): Record<string, string> | undefined {
  const left = [...segments];
  const read: Record<string, string> = {};
  for (const [name, field] of Object.entries(placeOf(kind).fields)) {
    const text = field.param ? query.get(field.param) : left.shift();
    const value = text ? field[side]?.(text) : undefined;
    if (value) read[name] = value;
    else if (field.required || (text && !field.param)) return undefined;
  }
  return left.length === 0 ? read : undefined;
}

/** The table of places has these fields for this kind. */
function routeWith(kind: RouteKind, fields: Record<string, string>): Route;
function routeWith(kind: RouteKind, fields: Record<string, string>): object {
  return { kind, ...fields };
}

/** What stands behind the first segment: "/FER-128?event=…". */
export function addressRest(side: Side, route: Route): string {
  const values: Partial<Record<string, string>> = { ...route };
  const query = new URLSearchParams();
  let path = "";
  for (const [name, field] of Object.entries(placeOf(route.kind).fields)) {
    const value = field[side] && values[name];
    if (value && field.param) query.set(field.param, value);
    else if (value) path += `/${encodeURIComponent(value)}`;
  }
  return query.size > 0 ? `${path}?${query}` : path;
}
