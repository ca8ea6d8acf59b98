// @vitest-environment jsdom
import type { FileSummary } from "@quillmere/schema/procedures/session-changes.ts";
import { cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { WhyOpener } from "../../why/why-opener.tsx";
import { reduceConversation } from "../fold/reducer.ts";
import { emptyConversation } from "../fold/state.ts";
import { agentSays, call, personSays, result } from "../fold/test-inputs.ts";
import { viewOf } from "../fold/view.ts";
import { ConversationView, type ConversationViewProps } from "./conversation-view.tsx";
import { heldPanelWidth, readPanelWidth } from "./panel-width.ts";
import { SidePanel } from "./side-panel.tsx";
import { pretendLayout } from "./test-layout.ts";

beforeAll(pretendLayout);
afterEach(() => {
  cleanup();
  localStorage.clear();
});

const WIDTH_KEY = "quillmere.conversation.panelWidth";

const edit = (name: string) =>
  call(name, "Edit", { file_path: `/ledger/${name}.ts`, old_string: "a", new_string: "b" });

const view = viewOf(
  reduceConversation(emptyConversation("claude-code"), [
    personSays(0, "Store whole cents."),
    agentSays(1, "", edit("totals"), edit("invoice")),
    agentSays(2, "", result("totals"), result("invoice")),
    agentSays(3, "Done."),
  ]),
  true,
);

function open(props: Partial<ConversationViewProps> = {}) {
  const onWhy = vi.fn();
  render(
    <WhyOpener onOpen={onWhy}>
      <ConversationView
        view={view}
        sessionId="s1"
        root="/ledger"
        onSend={async () => undefined}
        {...props}
      />
    </WhyOpener>,
  );
  return onWhy;
}

const toggle = () => fireEvent.click(screen.getByRole("button", { name: /^Changes/ }));
const panel = () => within(screen.getByRole("region", { name: "Changes" }));

test("what changed opens beside the thread, at the file that was shown last, and tells who is behind a line", () => {
  const onWhy = open();
  expect(screen.queryByRole("region", { name: "Changes" })).toBeNull();
  toggle();
  fireEvent.click(panel().getByRole("button", { name: "Next file" }));
  toggle();
  toggle();
  expect(panel().getByText("2 of 2")).toBeTruthy();
  fireEvent.click(panel().getByRole("button", { name: "Why" }));
  expect(onWhy).toHaveBeenCalledWith("invoice.ts:1", "/ledger");
  fireEvent.click(panel().getByRole("button", { name: "Close changes" }));
  toggle();
  expect(panel().getByText("1 of 2")).toBeTruthy();
});

test("with older history unread, the files of the whole session are read once they are asked for", async () => {
  const older: FileSummary[] = view.files.map((file) => ({
    ...file,
    path: `/ledger/old/${file.path}`,
  }));
  const loadSessionFiles = vi.fn(async () => older);
  open({ view: { ...view, finalId: undefined }, hasOlder: true, loadSessionFiles });
  expect(loadSessionFiles).not.toHaveBeenCalled();
  toggle();
  expect(await panel().findByText("1 of 2")).toBeTruthy();
  toggle();
  toggle();
  expect(loadSessionFiles).toHaveBeenCalledOnce();
});

test("a reply that is being written has the time of its latest words", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-11-04T09:00:40.000Z") });
  const asked = [personSays(0, "Store whole cents.")];
  const page = (text?: string) => (
    <ConversationView
      view={viewOf(reduceConversation(emptyConversation("claude-code"), asked), true)}
      sessionId="s1"
      onSend={async () => undefined}
      activity={{ status: null, draft: text ? { partId: "1", text } : null }}
    />
  );
  const { rerender } = render(page());
  vi.setSystemTime("2026-11-04T09:01:05.000Z");
  rerender(page("Now the"));
  vi.useRealTimers();
  await screen.findByText("Now the");
  const times = [...document.querySelectorAll("time")].map(({ dateTime }) => dateTime);
  expect(times).toContain("2026-11-04T09:01:05.000Z");
});

test.each([
  { stored: null, viewWidth: 1_400, drawn: 560 },
  { stored: "200", viewWidth: 1_400, drawn: 560 },
  { stored: "wide", viewWidth: 1_400, drawn: 560 },
  { stored: "800", viewWidth: 1_000, drawn: 580 },
  { stored: "800", viewWidth: 600, drawn: 360 },
  { stored: "4000", viewWidth: undefined, drawn: 1_200 },
])(
  "a stored width of $stored is drawn $drawn wide in $viewWidth",
  ({ stored, viewWidth, drawn }) => {
    if (stored !== null) localStorage.setItem(WIDTH_KEY, stored);
    expect(heldPanelWidth(readPanelWidth(), viewWidth)).toBe(drawn);
  },
);

test("the panel's edge goes by keys and by the pointer, and stays where it was left", () => {
  HTMLElement.prototype.setPointerCapture = () => {};
  render(<SidePanel viewWidth={1_200}>Changes</SidePanel>);
  const edge = screen.getByRole("separator", { name: "Resize the changes panel" });
  fireEvent.keyDown(edge, { key: "ArrowLeft" });
  expect(localStorage.getItem(WIDTH_KEY)).toBe("584");
  fireEvent.pointerDown(edge, { clientX: 700, button: 0 });
  fireEvent.pointerMove(edge, { clientX: 600 });
  expect(localStorage.getItem(WIDTH_KEY)).toBe("684");
  fireEvent.pointerMove(edge, { clientX: 1_000 });
  fireEvent.pointerUp(edge);
  expect([edge.getAttribute("aria-valuenow"), readPanelWidth()]).toEqual(["360", 360]);
});

test("a host that asks for it hears that somebody writes", () => {
  const onTyping = vi.fn();
  open({ onTyping });
  expect(onTyping).not.toHaveBeenCalled();
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "And the tax" } });
  expect(onTyping).toHaveBeenCalledOnce();
});

test("a thread that could not be read is not called empty", () => {
  const nothing = viewOf(emptyConversation("claude-code"), false);
  const { rerender } = render(
    <ConversationView view={nothing} sessionId="s1" onSend={async () => undefined} />,
  );
  const isEmpty = () => screen.queryByText("Nothing has happened in this session yet.") !== null;
  expect(isEmpty()).toBe(true);
  rerender(
    <ConversationView
      view={nothing}
      sessionId="s1"
      error="Could not reach Quillmere."
      onSend={async () => undefined}
    />,
  );
  expect(isEmpty()).toBe(false);
});
