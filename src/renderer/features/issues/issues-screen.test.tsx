// @vitest-environment jsdom
import type { IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { pretendLayout } from "@quillmere/ui/conversation/thread/test-layout.ts";
import { ADA, issue, payloadOf } from "@quillmere/ui/issues/test-issues.ts";
import { tabSet } from "@quillmere/ui/tabs/test-tabs.ts";
import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, beforeAll, expect, test } from "vitest";
import type { CallResult } from "../../../shared/channels.ts";
import { App } from "../../shell/app.tsx";
import { TestBridge } from "../../test-bridge.ts";
import issues from "./index.tsx";

beforeAll(async () => {
  pretendLayout();
  await issues.Component.preload?.();
});
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const refused = (message: string): CallResult => ({
  ok: false,
  error: { message, code: "FORBIDDEN" },
});

/** A window on Issues, or elsewhere. `write` answers a change, or takes its time. */
function openIssues(
  rows: IssueRow[],
  write: (path: string, input: object) => CallResult | Promise<CallResult>,
  places = "issues*",
) {
  const answer = (path: string, input: unknown) => {
    if (path === "issues.list") return { ok: true, data: payloadOf(rows) } as const;
    if (path === "sessions.list") {
      return { ok: true, data: { sessions: [], nextCursor: null } } as const;
    }
    return path.startsWith("items.")
      ? write(path, Object(input))
      : ({ ok: true, data: [] } as const);
  };
  const tabs = tabSet(places);
  const { bridge, state } = new TestBridge({ answer, tabs });
  render(<App bridge={bridge} initialState={state} initialTabs={tabs} features={[issues]} />);
}

const press = (key: string, held = {}) =>
  fireEvent.keyDown(document.activeElement ?? document.body, { key, ...held });
const countIn = async (group: string, count: number) =>
  waitFor(() => {
    const heading = screen.getByRole("region", { name: group }).querySelector("header");
    expect(heading?.textContent).toBe(`${group}${count}`);
  });

test("a change of 100 issues shows at once, and only the refused ones go back, with the reason", async () => {
  const rows = Array.from({ length: 100 }, (_, at) => issue(`FER-${at}`));
  const { promise: isAnswered, resolve: answerAll } = Promise.withResolvers<void>();
  openIssues(rows, async (_, input) => {
    await isAnswered;
    const isTheirs = "entityId" in input && ["FER-0", "FER-7"].includes(String(input.entityId));
    return isTheirs ? refused("FER is closed for changes.") : { ok: true, data: null };
  });
  await countIn("Todo", 100);
  press("a", { ctrlKey: true });
  press("s");
  const search = await screen.findByPlaceholderText("Set status…");
  fireEvent.change(search, { target: { value: "review" } });
  press("Enter");
  await countIn("In Review", 100);

  answerAll();
  await countIn("In Review", 98);
  await countIn("Todo", 2);
  const reasons = await screen.findAllByText("FER is closed for changes.");
  expect(reasons.length).toBeGreaterThan(0);
});

test("a refused new issue keeps its typed title beside the reason", async () => {
  openIssues([issue("FER-1")], () => refused("The disk is full."));
  await countIn("Todo", 1);
  press("c");
  const title = await screen.findByLabelText<HTMLInputElement>("New issue title");
  fireEvent.change(title, { target: { value: "Round once" } });
  fireEvent.keyDown(title, { key: "Enter" });
  await screen.findByText("The disk is full.");
  expect(title.value).toBe("Round once");
  fireEvent.keyDown(title, { key: "Escape" });
  press("c");
  const again = await screen.findByLabelText<HTMLInputElement>("New issue title");
  expect(again.value).toBe("Round once");
  // What nobody refused goes with the line.
  fireEvent.keyDown(again, { key: "Escape" });
  press("c");
  expect((await screen.findByLabelText<HTMLInputElement>("New issue title")).value).toBe("");
});

test("a new issue that is half typed outlives a look at another tab", async () => {
  openIssues([issue("FER-1")], () => ({ ok: true, data: null }), "issues* inbox");
  const lookAt = (tab: string) =>
    fireEvent.click(within(screen.getByLabelText("Open tabs")).getByRole("button", { name: tab }));
  await countIn("Todo", 1);
  press("c");
  const title = await screen.findByLabelText("New issue title");
  fireEvent.change(title, { target: { value: "Round" } });
  lookAt("Inbox");
  await waitFor(() => expect(title.isConnected).toBe(false));
  lookAt("Issues");
  await countIn("Todo", 1);
  press("c");
  expect((await screen.findByLabelText<HTMLInputElement>("New issue title")).value).toBe("Round");
});

test("from elsewhere a new issue is begun in Issues", async () => {
  openIssues([issue("FER-1")], () => ({ ok: true, data: null }), "inbox*");
  press("n", { code: "KeyN", ctrlKey: true, altKey: true });
  const title = await screen.findByLabelText("New issue title");
  await waitFor(() => expect(document.activeElement).toBe(title));
});

test("each Escape backs out of one level", async () => {
  const rows = [issue("FER-1", { assignee: { id: ADA, kind: "human", name: "Ada" } })];
  openIssues(rows, () => ({ ok: true, data: null }));
  await countIn("Todo", 1);
  press("x");
  press("/");
  const search = await screen.findByLabelText<HTMLInputElement>("Filter issues");
  fireEvent.change(search, { target: { value: "fer" } });

  press("Escape");
  await waitFor(() => expect(screen.queryByText("1 selected")).toBeNull());
  expect(search.value).toBe("fer");
  press("Escape");
  await waitFor(() => expect(search.value).toBe(""));
  press("Escape");
  await waitFor(() => expect(screen.queryByLabelText("Filter issues")).toBeNull());
});

test("the window's Find goes to the search", async () => {
  openIssues([issue("FER-1")], () => ({ ok: true, data: null }));
  await countIn("Todo", 1);
  press("f", { code: "KeyF", ctrlKey: true });
  const search = await screen.findByLabelText("Filter issues");
  await waitFor(() => expect(document.activeElement).toBe(search));
});

test("a press with Shift selects up to a row, also on its title, and opens nothing", async () => {
  openIssues([issue("FER-1"), issue("FER-2"), issue("FER-3")], () => ({ ok: true, data: null }));
  await countIn("Todo", 3);
  const title = await screen.findByText("Title of FER-3");
  fireEvent.mouseDown(title, { shiftKey: true });
  fireEvent.click(title, { shiftKey: true });
  await screen.findByText("3 selected");
});

test("deleting drops what is gone and names what is not", async () => {
  openIssues([issue("FER-1"), issue("FER-2", { provider: "github" })], (_, input) =>
    "entityId" in input && input.entityId === "FER-1"
      ? { ok: true, data: null }
      : refused("Only its author may delete it."),
  );
  await countIn("Todo", 2);
  press("a", { ctrlKey: true });
  press("Backspace", { ctrlKey: true });
  await screen.findByText(/^1 of these is synced from GitHub and stays there\./);
  fireEvent.click(screen.getByRole("button", { name: "Delete 2 issues" }));
  await screen.findByText("Deleted 1 of 2. FER-2: Only its author may delete it.");
  await countIn("Todo", 1);
});
