import { expect, test } from "vitest";
import {
  deepLinkFor,
  deepLinkFromArgv,
  parseDeepLink,
  parseLocalWorkspaceLink,
  takeLocalWorkspaceLink,
} from "./deep-links.ts";

const ISSUE = "0d6f3f2e-2c4a-4d0b-9a53-0a5f4f7a9b11";

test.each([
  ["quillmere:", { kind: "home" }],
  ["quillmere://open", { kind: "home" }],
  ["QUILLMERE://home", { kind: "home" }],
  ["quillmere://home/%E0%A4", { kind: "home" }], // a broken escape is dropped
  ["quillmere://Home", null],
  ["quillmere://home/x", null],
  ["quillmere://session//abc/?x=1#y", { kind: "session", id: "abc" }],
  ["quillmere://sessions/abc", { kind: "session", id: "abc" }],
  ["quillmere://sessions", { kind: "sessions" }],
  ["quillmere://session", null],
  ["quillmere://sessions/a/b", null],
  ["quillmere://session/abc%2Fdef", null],
  [`quillmere://session/${"a".repeat(129)}`, null],
  ["quillmere://issues/ABC-12", { kind: "issue", id: "ABC-12" }],
  ["quillmere://inbox/x", null],
  ["quillmere://shared-session/ana/s1", { kind: "shared-session", owner: "ana", id: "s1" }],
  ["quillmere://settings/people", { kind: "settings", section: "people" }],
  ["quillmere://settings/workspace", { kind: "settings", section: "overview" }],
  ["quillmere://settings/billing", null],
  ["quillmere://wendrel?q=%20%20", { kind: "wendrel" }],
  [`quillmere://wendrel?q=${"x".repeat(5000)}`, { kind: "wendrel", question: "x".repeat(4000) }],
  ["quillmere://commit?target=+-x", null],
  ["quillmere://commit", null],
  ["quillmere://new?prompt=hi&repository=none&path=a/b&issue=7", { kind: "new", prompt: "hi" }],
  ["quillmere://make-team", null],
  ["quillmere://constructor/x", null],
  ["https://quillmere/home", null],
  [`quillmere://new?prompt=${"x".repeat(17_000)}`, null],
])("%s", (link, route) => {
  expect(parseDeepLink(link)).toEqual(route);
});

test.each([
  { kind: "new", prompt: "add a + b", repository: "sam/harbor", path: "/home/sam", issue: ISSUE },
  { kind: "wendrel", question: "who & when?" },
  { kind: "commit", target: "src/a b.ts:12" },
  { kind: "settings", section: "this-mac" },
  { kind: "shared-session", owner: "ana", id: "s1" },
  { kind: "view", id: "v_1" },
  { kind: "views" },
] as const)("a written link of $kind reads back as the same screen", (route) => {
  expect(parseDeepLink(deepLinkFor(route))).toEqual(route);
});

test.each([
  ["quillmere://local-workspace/personal", { orgId: null }],
  ["quillmere://local-workspace/org_Ab12?", { orgId: "org_Ab12" }],
  ["quillmere://local-workspace/org_", undefined],
  ["quillmere://local-workspace/personal/x", undefined],
  ["quillmere://local-workspace/personal?x=1", undefined],
])("the local workspace of %s", (link, workspace) => {
  expect(parseLocalWorkspaceLink(link)).toEqual(workspace);
});

test("only a local-workspace link switches", () => {
  const switched: (string | null)[] = [];
  expect(takeLocalWorkspaceLink("quillmere://home", (org) => switched.push(org))).toBe(false);
  expect(
    takeLocalWorkspaceLink("quillmere://local-workspace/personal", (org) => switched.push(org)),
  ).toBe(true);
  expect(switched).toEqual([null]);
});

test("the link of a command line is found whatever its case", () => {
  expect(deepLinkFromArgv(["--smoke", "Quillmere://home"])).toBe("Quillmere://home");
});
