import type { Route } from "@quillmere/schema/places.ts";
import { expect, test } from "vitest";
import { hrefFor, routeForHref, targetForHref } from "./routes.ts";

const ISSUE = "0d6f3f2e-2c4a-4d0b-9a53-0a5f4f7a9b11";
const EVENT = "01JDZ3K5T0ABCDEFGHJKMNPQRS";

test.each<[string, Route]>([
  ["", { kind: "home" }],
  ["/?x=1", { kind: "home" }],
  ["/sessions/abc?sid=def", { kind: "session", id: "def" }],
  ["/sessions/abc?sid=d/ef", { kind: "session", id: "abc" }],
  [`/sessions/abc?event=${EVENT.toLowerCase()}`, { kind: "session", id: "abc" }],
  ["/commit?target=-x", { kind: "home" }],
  ["/commit?target=abc&root=src", { kind: "commit", target: "abc" }],
  ["/settings/people/x", { kind: "settings" }],
  ["/make-team?team=org_", { kind: "make-team" }],
  ["/wendrel?q=++", { kind: "wendrel" }],
  ["/new?issue=12&prompt=", { kind: "new" }],
  ["/knowledge#log/i1", { kind: "knowledge", at: "log/i1" }],
  ["/knowledge#", { kind: "knowledge" }],
])("the path %s opens its screen", (href, route) => {
  expect(targetForHref(href)).toEqual({ kind: "route", route });
});

test.each([
  ["/sessions/abc/changes?x=1", "/sessions/abc/changes?x=1"],
  ["/issues/a%2Fb", "/issues/a%2Fb"],
  ["inbox/x?y=1", "/inbox/x"],
  ["/billing", "/billing"],
])("the web app has %s", (href, path) => {
  expect(targetForHref(href)).toEqual({ kind: "web", path });
});

test.each(["https://example.com/x", "mailto:a@b.c", "quillmere://session/a", "C:\\work"])(
  "%s leads outside",
  (url) => expect(targetForHref(url)).toEqual({ kind: "external", url }),
);

test.each<Route>([
  { kind: "session", id: "abc", event: EVENT },
  { kind: "shared-session", owner: "ana", id: "s1", event: EVENT },
  { kind: "issue", id: "ABC-1", event: EVENT },
  { kind: "commit", target: "src/a b.ts:1", root: "C:\\work" },
  { kind: "new", prompt: "a & b\nc", repository: "o/n", path: "/w", issue: ISSUE },
  { kind: "local-repositories", workspace: "org_A1" },
  { kind: "make-team", team: "org_A1" },
  { kind: "settings", section: "usage" },
  { kind: "doc", id: "d" },
  { kind: "wendrel", conversation: ISSUE },
  { kind: "knowledge", at: "log/i1" },
  { kind: "views" },
  { kind: "setup" },
])("the path of $kind reads back as the same screen", (route) => {
  expect(routeForHref(hrefFor(route))).toEqual(route);
});
