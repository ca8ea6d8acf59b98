// @vitest-environment jsdom

import type { WhyAnswer, WhySession } from "@quillmere/schema/why.ts";
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import type { Bridge } from "../../../shared/bridge.ts";
import { App } from "../../shell/app.tsx";
import { TestBridge } from "../../test-bridge.ts";
import commit from "./index.tsx";

beforeAll(() => commit.Component.preload?.());
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

const SHA = "4f1c9a2".padEnd(40, "0");
const found: WhyAnswer = {
  v: 1,
  root: "/code/ledger",
  repo: "github.com/fernhill/ledger",
  lineText: "return 0;",
  target: { kind: "line", file: "src/totals.ts", line: 18 },
  commits: [{ sha: SHA, subject: "Store cents", authorName: "Ada", sessions: ["mine"] }],
  sessions: [
    { sessionId: "mine", state: "yours", title: "Move to cents", atCommit: SHA },
    { sessionId: "theirs", state: "teammate", title: "Sum once", by: "Priya", atCommit: SHA },
    { sessionId: "hidden", state: "unpublished", title: "Whole numbers", atCommit: SHA },
  ] satisfies WhySession[],
  notes: { sessions: { hidden: "Marek has not shared this session." } },
};

function openView(why: Partial<Bridge["why"]>) {
  const background = new TestBridge({ members: { why } });
  const initialRoute = { kind: "commit", target: "src/totals.ts:18", root: "/code" } as const;
  const { bridge, state } = background;
  render(
    <App bridge={bridge} initialState={state} initialRoute={initialRoute} features={[commit]} />,
  );
  return background;
}

const row = async (title: string) => {
  const heading = await screen.findByRole("heading", { name: title });
  return within(heading.closest("li") ?? heading);
};

test("a session opens at its commit, and one that cannot says why under its row", async () => {
  const open = vi.fn(async () => ({
    v: 1 as const,
    session: {},
    messages: [],
    atEventId: "01K0000000000000000000000A",
  }));
  const background = openView({ resolve: async () => found, open });
  const theirs = await row("Sum once");
  fireEvent.click(theirs.getByRole("button", { name: "Open" }));
  expect((await theirs.findByRole("alert")).textContent).toBe(
    "This session cannot be opened here.",
  );

  const hidden = await row("Whole numbers");
  expect(hidden.queryByRole("button")).toBeNull();
  expect(hidden.getByText("Marek has not shared this session.")).toBeTruthy();

  fireEvent.click((await row("Move to cents")).getByRole("button", { name: "Open" }));
  await vi.waitFor(() =>
    expect(JSON.stringify(background.tabs)).toContain(
      "/sessions/mine?event=01K0000000000000000000000A",
    ),
  );
  expect(open.mock.calls).toEqual([
    ["src/totals.ts:18", 2, "/code"],
    ["src/totals.ts:18", 1, "/code"],
  ]);
});

test("a fork into another agent keeps its row busy and says why it failed", async () => {
  const forked = Promise.withResolvers<never>();
  const fork = vi.fn(() => forked.promise);
  openView({ resolve: async () => found, fork });
  const mine = await row("Move to cents");
  fireEvent.change(mine.getByRole("combobox"), { target: { value: "codex" } });
  expect(fork).toHaveBeenCalledWith("src/totals.ts:18", 1, "/code", "codex");
  fireEvent.click(mine.getByRole("button", { name: "Fork from here" }));
  expect(fork).toHaveBeenCalledTimes(1);
  await act(async () => {
    forked.reject(new Error("Error invoking remote method 'why:fork': Error: Sign in to Codex."));
  });
  expect(mine.getByRole("alert").textContent).toBe("Sign in to Codex.");
});

test("a target that nobody knows is answered with the reason alone", async () => {
  openView({ resolve: () => Promise.reject(new Error("No commit is called that.")) });
  expect((await screen.findByRole("alert")).textContent).toBe("No commit is called that.");
});

test("what was found before is no answer once it cannot be read any more", async () => {
  const resolve = vi.fn<Bridge["why"]["resolve"]>(async () => found);
  const background = openView({ resolve });
  await row("Move to cents");
  resolve.mockRejectedValue(new Error("The repository is not saved any more."));
  act(() => background.sendRoute({ kind: "commit", target: "#7" }));
  expect((await screen.findByRole("alert")).textContent).toMatch(/not saved any more/);
  act(() => background.sendRoute({ kind: "commit", target: "src/totals.ts:18", root: "/code" }));
  await vi.waitFor(() => expect(resolve).toHaveBeenCalledTimes(3));
  expect((await screen.findByRole("alert")).textContent).toMatch(/not saved any more/);
  expect(screen.queryByRole("heading", { name: "Move to cents" })).toBeNull();
});
