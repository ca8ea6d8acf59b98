import type { Route } from "@quillmere/schema/places.ts";
import { expect, test } from "vitest";
import { hrefFor } from "../../../shared/routes.ts";
import type { ShellState } from "../../../shared/shell-state.ts";
import { testState } from "../../test-bridge.ts";
import { routeForHit } from "./hit-route.ts";
import { paletteItems } from "./palette-items.ts";
import { pushRecent, type Recent, readRecents, writeRecents } from "./recents.ts";

const session = (id: string): Route => ({ kind: "session", id });
const recents = pushRecent([], session("s1"), "");

function offered(query: string, state: Partial<ShellState> = {}) {
  const went: string[] = [];
  const nothing = () => {};
  const acts = {
    go: (route: Route) => went.push(hrefFor(route)),
    newIssue: nothing,
    showShortcuts: nothing,
    toggleSidebar: nothing,
    checkForUpdates: nothing,
    switchTo: nothing,
    signIn: nothing,
    signOut: nothing,
  };
  const items = paletteItems({ query, state: testState(state), recents, platform: "mac", acts });
  return { items, labels: items.map(({ label }) => label), went };
}

test("an empty field offers what was on show, what can be done and every place", () => {
  const { items, labels } = offered(" ");
  expect([...new Set(items.map(({ group }) => group))]).toEqual(["Recent", "Actions", "Go to"]);
  expect(labels.slice(0, 3)).toEqual(["Untitled", "New session", "New issue"]);
  expect(labels.slice(-2)).toEqual(["Agents", "Settings"]);
});

const ada = { id: "u1", name: "Ada", email: null };
const both = { local: true, hosted: true };
test.each<[Partial<ShellState>, string[]]>([
  [{}, []],
  [{ available: both }, ["Switch to Hosted", "Sign in"]],
  [{ available: both, hostedAccount: ada }, ["Switch to Hosted", "Sign out"]],
  [{ available: both, backend: "hosted" }, ["Switch to Local", "Sign in"]],
])("with %j it offers %j", (state, expected) => {
  const { labels } = offered("", state);
  expect(labels.filter((label) => /^(Switch|Sign)/.test(label))).toEqual(expected);
});

test("places that begin with the words lead, and the words themselves go along", () => {
  const { items, labels, went } = offered("set");
  expect(items.filter(({ lead }) => lead).map(({ label }) => label)).toEqual(["Settings"]);
  expect(labels.slice(-3)).toEqual([
    "Ask Wendrel about “set”",
    "New session about “set”",
    "New issue “set”",
  ]);
  for (const item of items) item.run(false);
  expect(went).toEqual(["/settings", "/wendrel?q=set", "/new?prompt=set"]);
});

test("only this computer knows the sessions behind a commit", () => {
  expect(offered("4f1c9a2").labels[0]).toBe("Sessions behind 4f1c9a2");
  expect(offered("4f1c9a2", { backend: "hosted" }).labels[0]).toBe("Ask Wendrel about “4f1c9a2”");
});

test("a hit without a page of its own leads to its list", () => {
  const hit = { title: "", score: 1 };
  expect(routeForHit({ ...hit, type: "session", id: "e1", sessionId: "s1" })).toEqual(
    session("s1"),
  );
  expect(routeForHit({ ...hit, type: "issue", id: "FER/128" })).toEqual({ kind: "issues" });
});

test("eight places are remembered, each once, with its latest name", () => {
  const visits = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "3"];
  const seen = visits.reduce<Recent[]>(
    (list, id, visit) => pushRecent(list, session(id), `visit ${visit}`),
    [],
  );
  expect(seen.map(({ route, label }) => `${route.id}, ${label}`)).toEqual([
    "3, visit 9",
    ...["9", "8", "7", "6", "5", "4", "2"].map((id) => `${id}, visit ${Number(id) - 1}`),
  ]);
  expect(pushRecent(seen, { kind: "home" }, "Home")).toEqual(seen);
});

test("a stored list is read entry by entry", () => {
  const stored = new Map<string, string>();
  const storage: Storage = {
    length: 0,
    clear: () => {},
    key: () => null,
    removeItem: () => {},
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, value),
  };
  writeRecents(storage, "local:", recents);
  expect(readRecents(storage, "local:")).toEqual(recents);
  expect(readRecents(storage, "hosted:")).toEqual([]);
  const [key = ""] = stored.keys();
  const entries = [7, { label: "x" }, { label: 1, route: session("s1") }, ...recents];
  stored.set(key, JSON.stringify(entries));
  expect(readRecents(storage, "local:")).toEqual(recents);
  stored.set(key, "{");
  expect(readRecents(storage, "local:")).toEqual([]);
});
