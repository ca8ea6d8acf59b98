// @vitest-environment jsdom

import type { MemoryReviewRow, MemorySettingsView } from "@quillmere/schema/procedures/memory.ts";
import { cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { CallResult } from "../../../shared/channels.ts";
import { App } from "../../shell/app.tsx";
import { TestBridge } from "../../test-bridge.ts";
import features from "./index.tsx";

beforeAll(async () => {
  for (const { Component } of features) await Component.preload?.();
});
beforeEach(() => localStorage.clear());
Element.prototype.scrollIntoView = () => {};
afterEach(cleanup);

const AT = "2026-11-13T11:00:00.000Z";
const [off, summary] = [
  { id: "off", label: "Off", active: null },
  { id: "summary", label: "Summary", active: "s@1" },
].map((setup) => ({ ...setup, shadow: null, description: "Notes.", recommended: false }));

const SETTINGS: MemorySettingsView = {
  active: "s@1",
  shadow: null,
  setups: off && summary ? [off, summary] : [],
  versions: [{ key: "s@1", label: "Summaries", usdPerHundredSessions: 1 }],
  waitingByVersion: {},
  progress: [],
  kept: [],
  isDefault: true,
  changedAt: AT,
  history: { sessions: 2, capped: false, usd: 0.5, unread: ["one", "two"], requested: null },
  search: { pending: 0, pendingCapped: false, lagMs: null },
  changedBy: null,
  servedToYou: 4,
  authorityNote: "",
  switchNote: "",
  costBasis: "",
};

const own: MemoryReviewRow = {
  id: "m1",
  kind: "remembered",
  statement: "Round once.",
  type: "Decision",
  session: { title: "Totals" },
  at: AT,
  mine: true,
  by: null,
  shareable: false,
};

type Answer = CallResult | (() => CallResult);
const refused = (message: string): CallResult => ({ ok: false, error: { code: null, message } });
const answered = (data: unknown): CallResult => ({ ok: true, data });

async function openMemory(answers: Record<string, Answer> = {}) {
  const calls: [path: string, input: unknown][] = [];
  const known: Record<string, Answer> = {
    "decisions.byIssue": answered({ logs: [], unlinkedCount: 0 }),
    "docs.knowledgeStatus": answered(null),
    "memory.settings": answered(SETTINGS),
    "memory.review": answered({ memories: [own], truncated: false }),
    "memory.moment": answered({ before: [], cited: [] }),
    ...answers,
  };
  const answer = (path: string, input: unknown): CallResult => {
    calls.push([path, input]);
    const given = known[path] ?? answered([]);
    return typeof given === "function" ? given() : given;
  };
  const { bridge, state } = new TestBridge({ answer });
  const initialRoute = { kind: "knowledge" } as const;
  const initialState = { ...state, backend: "local" as const };
  render(
    <App
      bridge={bridge}
      initialState={initialState}
      initialRoute={initialRoute}
      features={features}
    />,
  );
  fireEvent.click(await screen.findByRole("button", { name: /^Memory/ }));
  return { sent: (path: string) => calls.filter(([called]) => called === path) };
}

const press = async (name: string | RegExp) =>
  fireEvent.click(await screen.findByRole("button", { name }));

test("a setup is only written once its price was read, and a refusal keeps the choice", async () => {
  const answers = [refused("Only an admin can do that."), answered(null)];
  const { sent } = await openMemory({ "memory.setUp": () => answers.shift() ?? answered(null) });
  fireEvent.click(await screen.findByRole("radio", { name: "Off" }));
  expect(screen.getByText(/Not saved yet. Still Summary./)).toBeTruthy();
  expect(sent("memory.setUp")).toEqual([]);
  await press("Turn off memory");
  expect((await screen.findByRole("alert")).textContent).toBe("Only an admin can do that.");
  const reads = sent("memory.settings").length;
  await press("Turn off memory");
  await expect.poll(() => sent("memory.settings").length).toBeGreaterThan(reads);
  expect(sent("memory.setUp").at(-1)?.[1]).toEqual({ active: null, shadow: null });
  expect(screen.queryByText(/Not saved yet/)).toBeNull();
});

test("earlier sessions are read after a second yes, and No returns to the offer", async () => {
  const { sent } = await openMemory();
  await press("Read earlier sessions");
  expect(document.activeElement?.textContent).toBe("Cancel");
  await press("Cancel");
  expect(document.activeElement?.textContent).toBe("Read earlier sessions");
  expect(sent("memory.readHistory")).toEqual([]);
  await press("Read earlier sessions");
  await press("Read them, about $0.50");
  await expect.poll(() => sent("memory.readHistory")).toHaveLength(1);
});

test("an own memory is corrected and forgotten, and a typed correction outlives a slip", async () => {
  const { sent } = await openMemory({
    "tools.invoke": answered({ ok: false, error: { message: "It is gone already." } }),
  });
  await press(/^Round once/);
  expect(await screen.findByText("What it cites is no longer yours to see.")).toBeTruthy();
  await press("Edit");
  const field = () => screen.getByRole("textbox", { name: "The corrected statement" });
  fireEvent.change(field(), { target: { value: " Round per line. " } });
  await press(/^Round once/);
  await press(/^Index/);
  await press(/^Memory/);
  await press(/^Round once/);
  expect(field()).toHaveProperty("value", " Round per line. ");
  await press("Save the correction");
  expect((await screen.findByRole("alert")).textContent).toBe("It is gone already.");
  const input = { statement: "Round per line.", supersedes: "m1", type: "Decision" };
  expect(sent("tools.invoke")).toEqual([["tools.invoke", { name: "remember", input }]]);
  await press("Cancel");
  await press("Forget");
  const dialog = within(await screen.findByRole("dialog"));
  fireEvent.click(dialog.getByRole("button", { name: "Forget" }));
  expect((await dialog.findByRole("alert")).textContent).toBe("It is gone already.");
});

test("what belongs to somebody else is only read, and notes are only marked", async () => {
  const theirs = { ...own, id: "m2", statement: "Theirs.", mine: false, by: "Lee" };
  const note = { ...own, id: "n1", kind: "derived", statement: "Noted." };
  const { sent } = await openMemory({
    "memory.review": answered({ memories: [theirs, note], truncated: true }),
  });
  const actions = () =>
    within(screen.getByRole("region", { name: "Your memories" }))
      .getAllByRole("button")
      .map(({ textContent }) => textContent)
      .filter((text) => !/^(Theirs|Noted)/.test(text));
  expect(await screen.findByRole("heading", { name: "Memories 2+" })).toBeTruthy();
  await press(/^Theirs/);
  expect(actions()).toEqual([]);
  await press(/^Noted/);
  expect(actions()).toEqual(["Mark shareable"]);
  await press("Mark shareable");
  const marked = { id: "n1", kind: "derived", shareable: true };
  await expect.poll(() => sent("memory.markShareable")).toEqual([["memory.markShareable", marked]]);
});

test("notes of sessions that are read while the pane is open show by themselves", async () => {
  const counts = { key: "s@1", waitingCapped: false, failed: 0, notSearchable: 0 };
  const waiting = { ...counts, read: 0, waitingSessions: 1, stored: 0 };
  const done = { ...counts, read: 1, waitingSessions: 0, stored: 1 };
  const progress = [[waiting]];
  const memories = [[]];
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  await openMemory({
    "memory.settings": () => answered({ ...SETTINGS, progress: progress.shift() ?? [done] }),
    "memory.review": () => answered({ memories: memories.shift() ?? [own], truncated: false }),
  });
  expect(await screen.findByText(/Nothing remembered yet/)).toBeTruthy();
  hasFocus.mockReturnValue(true);
  fireEvent.focus(window);
  expect(await screen.findByRole("button", { name: /^Round once/ })).toBeTruthy();
});

test("without its settings the pane says so, and memories can still be gone through", async () => {
  await openMemory({ "memory.settings": refused("Down.") });
  expect(await screen.findByText(/Memory status could not be loaded/)).toBeTruthy();
  expect(await screen.findByRole("button", { name: /^Round once/ })).toBeTruthy();
});
