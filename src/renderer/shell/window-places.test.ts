import type { Route } from "@quillmere/schema/places.ts";
import { OpenTabs } from "@quillmere/ui/tabs/open-tabs.ts";
import { tabSet, textOf } from "@quillmere/ui/tabs/test-tabs.ts";
import { expect, test } from "vitest";
import { hrefFor } from "../../shared/routes.ts";
import { WindowPlaces } from "./window-places.ts";

function openWindow(text: string) {
  const store = { load: async () => tabSet(text), save: () => {} };
  const tabs = new OpenTabs({ store }, { saved: tabSet(text) });
  const places = new WindowPlaces(tabs);
  return {
    tabs,
    places,
    shown: () => textOf(tabs.view().tabs),
    place: () => hrefFor(places.view().route),
  };
}

const issue = (id: string): Route => ({ kind: "issue", id });
const INBOX: Route = { kind: "inbox" };
const event = "01ARZ3NDEKTSV4RRFFQ69G5FAV";

test("each tab goes back and forward on its own way", () => {
  const { tabs, places, place } = openWindow("home* sessions");
  expect([place(), places.view().canGoBack]).toEqual(["/home", false]);
  places.navigate(INBOX);
  places.navigate(issue("i1"));
  places.navigate(issue("i1"));
  tabs.apply({ type: "activate", id: "sessions" });
  expect(places.view()).toMatchObject({ canGoBack: false, canGoForward: false });
  tabs.apply({ type: "activate", id: "home" });
  places.back();
  expect([place(), places.view().canGoForward]).toEqual(["/inbox", true]);
  places.back();
  places.back();
  expect(place()).toBe("/home");
  places.forward();
  expect(place()).toBe("/inbox");
});

test("a visit goes on for who comes back by a step or a tab", () => {
  const { tabs, places } = openWindow("issues* sessions");
  const visit = places.visit();
  places.navigate(issue("i1"));
  expect(places.visit()).not.toBe(visit);
  places.back();
  expect(places.visit()).toBe(visit);
  tabs.apply({ type: "activate", id: "sessions" });
  expect(places.visit()).not.toBe(visit);
  tabs.apply({ type: "activate", id: "issues" });
  expect(places.visit()).toBe(visit);
  places.navigate(issue("i1"));
  places.navigate({ kind: "issues" });
  expect(places.visit()).not.toBe(visit);
});

test("a place that has a tab is shown there, and back leads to where that tab was", () => {
  const { places, shown, place } = openWindow("home* issues/i1");
  places.navigate({ kind: "issue", id: "i1", event });
  expect(shown()).toBe(`home issues/i1?event=${event}*`);
  places.back();
  expect([place(), shown()]).toEqual(["/issues/i1", "home issues/i1*"]);
});

test.each<[string, Parameters<WindowPlaces["navigate"]>[1], string, string]>([
  ["home* issues", { newTab: true }, "home inbox* issues", "/inbox"],
  ["home* issues", { newTab: true, background: true }, "home* inbox issues", "/home"],
  ["home* issues", { replace: true }, "inbox* issues", "/inbox"],
  ["home issues", {}, "inbox* home issues", "/inbox"],
])("from %j with %j the tabs are %j", (before, options, after, at) => {
  const { places, shown, place } = openWindow(before);
  places.navigate(INBOX, options);
  expect([shown(), place(), places.view().canGoBack]).toEqual([after, at, false]);
});

test.each<[string, Route, string]>([
  ["home* issues/i1", issue("FER-1"), "home issues/i1*"],
  ["home* issues/i1", { kind: "issue", id: "fer-1", event }, `home issues/i1?event=${event}*`],
  ["home* issues/i1", issue("FER-2"), "issues/FER-2* issues/i1"],
])("from %j an issue is shown in its one tab, asked for by %j", (before, route, after) => {
  const { tabs, places, shown } = openWindow(before);
  tabs.apply({ type: "meta", key: "issue:i1", title: "Totals", idText: "FER-1" });
  places.navigate(route);
  expect(shown()).toBe(after);
});

test("a teammate's session keeps its one tab when they publish it", () => {
  const { places, shown } = openWindow("home* shared-sessions/ana/s1 shared-sessions/ana/s2");
  places.open({ kind: "shared-session", owner: "anas-laptop", id: "s1" });
  expect(shown()).toBe("home shared-sessions/ana/s1* shared-sessions/ana/s2");
});

test("back and forward lead through an issue that was asked for by its reference", () => {
  const { places, shown, place } = openWindow("home* issues/i1");
  places.navigate({ kind: "issue", id: "FER-1", event });
  places.settleIssue("FER-1", "i1");
  expect(shown()).toBe(`issues/i1?event=${event}*`);
  places.navigate(INBOX);
  places.back();
  expect(place()).toBe(`/issues/i1?event=${event}`);
  places.back();
  expect([place(), places.view().canGoForward]).toEqual(["/home", true]);
});

test("a tab that was sent elsewhere from outside starts over", () => {
  const { tabs, places, place } = openWindow("home*");
  places.navigate(INBOX);
  tabs.apply({ type: "replace", id: "home", href: "/issues/i1" });
  expect([place(), places.view().canGoBack]).toEqual(["/issues/i1", false]);
});

test("a new session is a dialog while one is there to take it", () => {
  const { places, shown } = openWindow("home*");
  const request: Route = { kind: "new", prompt: "Fix it" };
  const leave = places.hostNewSession();
  places.navigate(request, { newTab: true });
  expect([places.view().newSession, shown()]).toEqual([request, "home*"]);
  places.closeNewSession();
  leave();
  leave();
  places.open(request);
  expect([places.view().newSession, shown()]).toEqual([undefined, "home new?prompt=Fix+it*"]);
});

test("an equal place is the same value, so that screens rest", () => {
  const { tabs, places } = openWindow("issues/i1* home");
  const { route } = places.view();
  tabs.apply({ type: "meta", key: "issue:i1", title: "Totals" });
  places.navigate(issue("i1"));
  expect(places.view().route).toBe(route);
});
