// @vitest-environment jsdom
import type { InboxBox, InboxChange, InboxRow } from "@quillmere/schema/inbox.ts";
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Visit, VisitContext } from "../screen/visit.ts";
import { INBOX_EMPTY } from "./empty-words.ts";
import { InboxList } from "./inbox-list.tsx";
import { INBOX_SEEN_EVENT } from "./inbox-seen.ts";
import type { InboxHost, InboxWrites } from "./inbox-writes.ts";
import { mention, PEOPLE } from "./test-rows.ts";

const host: InboxHost = {
  open: vi.fn(),
  openInBackground: vi.fn(),
  openInNewTab: vi.fn(),
  refresh: vi.fn(),
  linkFor: (href) => `https://app.example${href}`,
};

/** What was written, and how to answer a write that is out. */
let marked: [keys: readonly string[], change: InboxChange][] = [];
let refuse: ((sentence: string) => void) | undefined;

/** Writes of one kind stay out until the test refuses them. */
function writes(heldUp?: keyof InboxChange): InboxWrites {
  const done = async () => {};
  return {
    forward: done,
    comment: done,
    messageSession: done,
    setIssueStatus: done,
    grantAccess: done,
    mark: (keys, change) => {
      marked.push([keys, change]);
      if (!heldUp || change[heldUp] === undefined) return done();
      const { promise, reject } = Promise.withResolvers<void>();
      refuse = (sentence) => reject(new Error(sentence));
      return promise;
    },
  };
}

const windowHasFocus = (hasFocus: boolean) => {
  vi.spyOn(document, "hasFocus").mockReturnValue(hasFocus);
  window.dispatchEvent(new Event(hasFocus ? "focus" : "blur"));
};

beforeEach(() => {
  marked = [];
  windowHasFocus(true);
  Element.prototype.scrollIntoView = () => {};
});

afterEach(() => {
  cleanup();
  localStorage.clear();
});

function open(
  rows: readonly InboxRow[],
  box: InboxBox = "inbox",
  using = writes(),
  visit: Visit = {},
) {
  const list = (answer: readonly InboxRow[]) => (
    <VisitContext value={visit}>
      <InboxList
        rows={answer}
        box={box}
        host={host}
        writes={using}
        principals={PEOPLE}
        meId="ada"
        empty={INBOX_EMPTY}
        onBox={() => {}}
      />
    </VisitContext>
  );
  const { rerender } = render(list(rows));
  return { answer: (next: readonly InboxRow[]) => rerender(list(next)) };
}

const titles = () =>
  [...document.querySelectorAll("ul[aria-label$=' items'] button")].map(
    (row) => /mentioned you in ([a-z]+)/.exec(row.textContent)?.[1],
  );
const opened = () => screen.queryByRole("heading", { level: 2 })?.textContent;
const press = async (key: string) => {
  await act(async () => fireEvent.keyDown(document.activeElement ?? document.body, { key }));
};

test("the counts say when there may be more than the backend answered", () => {
  open(Array.from({ length: 500 }, (_, place) => mention(`m${place}`)));
  expect(screen.getByText("500+")).toBeTruthy();
  expect(screen.getByText("499+ new")).toBeTruthy();
});

test("who comes back from what a row is about finds that row open", async () => {
  const visit = {};
  open([mention("one"), mention("two", 1)], "inbox", writes(), visit);
  await press("j");
  cleanup();
  marked = [];
  open([mention("new"), mention("one", 1), mention("two", 2)], "inbox", writes(), visit);
  expect([opened(), marked]).toEqual([expect.stringContaining("two"), [[["two"], { read: true }]]]);
});

test("the Inbox is emptied by keys alone, and the open row has the focus", async () => {
  const seen = vi.fn();
  window.addEventListener(INBOX_SEEN_EVENT, seen);
  open([mention("one"), mention("two", 1), mention("three", 2)]);
  await press("j");
  expect(opened()).toContain("two");
  await press("e");
  expect(opened()).toContain("three");
  expect(document.activeElement?.textContent).toContain("three");
  await press("Delete");
  expect(opened()).toContain("one");
  await press("s");
  await press("E");
  expect(screen.getByText("You’re all caught up")).toBeTruthy();
  expect(screen.getByText("Nothing to open.")).toBeTruthy();
  expect(document.activeElement).toBe(screen.getByRole("tab", { name: "Inbox" }));
  expect(marked.filter(([, { read }]) => read === undefined)).toEqual([
    [["two"], { archived: true }],
    [["three"], { deleted: true }],
    [["one"], { flagged: true }],
    [["one"], { archived: true }],
  ]);
  // Three were read, two archived and one deleted; a flag alone changes no count.
  expect(seen).toHaveBeenCalledTimes(6);
  window.removeEventListener(INBOX_SEEN_EVENT, seen);
});

test("a row is read only in front of the person, and news leaves the open one in its place", async () => {
  windowHasFocus(false);
  const { answer } = open([]);
  answer([mention("fresh")]);
  expect(marked).toEqual([]);
  await act(async () => windowHasFocus(true));
  expect(marked).toEqual([[["fresh"], { read: true }]]);
  await act(async () => answer([mention("newer"), mention("fresh", 1)]));
  expect(opened()).toContain("fresh");
  await press("u");
  await act(async () => windowHasFocus(false));
  await act(async () => windowHasFocus(true));
  expect(marked.at(-1)).toEqual([["fresh"], { read: false }]);
});

test("a refused row comes back, with the reason, and the one below it stays open", async () => {
  open([mention("one"), mention("two", 1)], "inbox", writes("archived"));
  await press("e");
  expect(titles()).toEqual(["two"]);
  await act(async () => refuse?.("This workspace is read-only."));
  expect(screen.getByRole("alert").textContent).toBe("This workspace is read-only.");
  expect(titles()).toEqual(["one", "two"]);
  expect(opened()).toContain("two");
});

test("a refused change takes no other one back with it", async () => {
  open([mention("one")], "inbox", writes("read"));
  expect(screen.queryByText("1 new")).toBeNull();
  await press("s");
  await act(async () => refuse?.("Try again in a moment."));
  expect(screen.getByText("1 new")).toBeTruthy();
  expect(screen.getByRole("img", { name: "Flagged" })).toBeTruthy();
});

test("the Unread box keeps what was read there until it is left, but not what was archived", async () => {
  const { answer } = open([mention("one"), mention("two", 1), mention("three", 2)], "unread");
  await press("j");
  await press("e");
  await act(async () => answer([]));
  expect(titles()).toEqual(["one", "three"]);
  expect(screen.queryByText(/\d new/)).toBeNull();
});

test("a refused archive brings its row back, also when the Unread box was read anew meanwhile", async () => {
  const { answer } = open([mention("one"), mention("two", 1)], "unread", writes("archived"));
  await press("e");
  await act(async () => answer([]));
  expect(titles()).toEqual(["two"]);
  await act(async () => refuse?.("This workspace is read-only."));
  expect(titles()).toEqual(["one", "two"]);
});

test("keys in a text are letters, and Escape leads back to the row", async () => {
  open([mention("one"), mention("two", 1)]);
  await press("r");
  const field = screen.getByRole("textbox", { name: "Reply in the session to Priya Nair" });
  expect(document.activeElement).toBe(field);
  await press("e");
  fireEvent.change(field, { target: { value: "Half a sen" } });
  await press("Escape");
  expect(document.activeElement?.textContent).toContain("one");
  await press("j");
  await press("k");
  const kept = screen.getByDisplayValue<HTMLTextAreaElement>("Half a sen");
  expect(kept.selectionStart).toBe("Half a sen".length);
  expect(titles()).toEqual(["one", "two"]);
});

test("the open row stays while somebody answers it, though the backend leaves it out", async () => {
  const { answer } = open([mention("one"), mention("two", 1)]);
  await press("r");
  const field = screen.getByRole("textbox");
  fireEvent.change(field, { target: { value: "Half a sen" } });
  await act(async () => answer([mention("two", 1)]));
  expect(document.activeElement).toBe(field);
  expect(screen.getByDisplayValue("Half a sen")).toBe(field);
  await press("Escape");
  await press("j");
  await act(async () => answer([mention("two", 1)]));
  expect(titles()).toEqual(["two"]);
});

test("a reply that is refused once its row is left is told all the same, and kept", async () => {
  const { promise, reject } = Promise.withResolvers<void>();
  open([mention("one"), mention("two", 1)], "inbox", {
    ...writes(),
    messageSession: () => promise,
  });
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "On my way" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  await press("j");
  await act(async () => reject(new Error("The session is gone.")));
  expect(screen.getByRole("alert").textContent).toBe(
    "Priya Nair mentioned you in one: The session is gone.",
  );
  await press("k");
  expect(screen.getByDisplayValue("On my way")).toBeTruthy();
  expect(screen.getAllByRole("alert")).toHaveLength(1);
});

test("a reply that is refused once the Inbox is left is told on return", async () => {
  const { promise, reject } = Promise.withResolvers<void>();
  const using = { ...writes(), messageSession: () => promise };
  open([mention("one")], "inbox", using);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "On my way" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  cleanup();
  await act(async () => reject(new Error("The session is gone.")));
  open([mention("one")], "inbox", using);
  expect(await screen.findByText("The session is gone.")).toBeTruthy();
});

test("who leaves a reply on its way and comes back finds it being sent, not to be sent again", async () => {
  const sent = Promise.withResolvers<void>();
  const messageSession = vi.fn(() => sent.promise);
  const using = { ...writes(), messageSession };
  open([mention("one")], "inbox", using);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "On my way" } });
  fireEvent.click(screen.getByRole("button", { name: "Send" }));
  cleanup();

  open([mention("one")], "inbox", using);
  fireEvent.keyDown(screen.getByRole("textbox"), { key: "Enter", ctrlKey: true });
  expect(messageSession).toHaveBeenCalledTimes(1);
  await act(async () => sent.resolve());
  expect(screen.getByRole<HTMLTextAreaElement>("textbox").value).toBe("");
  expect(screen.getByText("Sent in the session.")).toBeTruthy();
});

test("what agents did stands folded, and never counts as new", async () => {
  const finished = mention("nightly", 3, {
    kind: "session_concluded",
    attention: "activity",
    actorPrincipalId: null,
  });
  open([finished]);
  expect(screen.getByText("Choose an item to see it here.")).toBeTruthy();
  expect(screen.queryByText("1 new")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: /1 session finished/ }));
  expect(
    within(screen.getByRole("list", { name: "Inbox items" })).getByText(
      "Session concluded: nightly",
    ),
  ).toBeTruthy();
});

test("the menu of a row opens on that row only", () => {
  open([mention("one")]);
  const list = screen.getByRole("list", { name: "Inbox items" });
  fireEvent.contextMenu(within(list).getByRole("button"));
  expect(screen.getByRole("menu")).toBeTruthy();
  fireEvent.keyDown(screen.getByRole("menu"), { key: "Escape" });
  fireEvent.contextMenu(list);
  expect(screen.queryByRole("menu")).toBeNull();
});

test("a forward that arrives late leaves the next one open, with its note", async () => {
  const sent = Promise.withResolvers<void>();
  open([mention("one"), mention("two", 1)], "inbox", { ...writes(), forward: () => sent.promise });
  await press("f");
  fireEvent.click(screen.getByText("Tomas Lind"));
  const dialog = within(screen.getByRole("dialog"));
  fireEvent.click(dialog.getByRole("button", { name: "Forward" }));
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  await press("j");
  await press("f");
  fireEvent.change(screen.getByLabelText("Note"), { target: { value: "Have a look" } });
  await act(async () => sent.resolve());
  expect(screen.getByLabelText<HTMLTextAreaElement>("Note").value).toBe("Have a look");
});

test("a forward that is refused once its dialog is closed keeps its note for the next try", async () => {
  const { promise, reject } = Promise.withResolvers<void>();
  open([mention("one")], "inbox", { ...writes(), forward: () => promise });
  await press("f");
  fireEvent.click(screen.getByText("Tomas Lind"));
  fireEvent.change(screen.getByLabelText("Note"), { target: { value: "Have a look" } });
  fireEvent.click(within(screen.getByRole("dialog")).getByRole("button", { name: "Forward" }));
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  await act(async () => reject(new Error("Try again in a moment.")));
  expect(screen.getByRole("alert").textContent).toContain("Try again in a moment.");
  await press("f");
  expect(screen.getByLabelText<HTMLTextAreaElement>("Note").value).toBe("Have a look");
  fireEvent.click(screen.getByRole("button", { name: "Cancel" }));
  await press("f");
  expect(screen.getByLabelText<HTMLTextAreaElement>("Note").value).toBe("");
});

test.each([
  { kind: "item", offered: ["Start PIER-7", "Mark PIER-7 done", "Send"] },
  { kind: "ticket", offered: [] },
] as const)(
  "an issue of the kind $kind offers what can be done with it here",
  ({ kind, offered }) => {
    const item = {
      entityId: "i7",
      ref: "PIER-7",
      title: "Paint it",
      status: "backlog",
      kind,
    } as const;
    open([mention("one", 0, { kind: "item_assigned", session: undefined, item })]);
    expect(screen.getByText(/PIER-7 is Backlog/)).toBeTruthy();
    const names = screen.getAllByRole("button").map(({ textContent }) => textContent);
    expect(names.filter((name) => /^(Start|Mark PIER|Send)/.test(name))).toEqual(offered);
  },
);
