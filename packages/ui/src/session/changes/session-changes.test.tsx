// @vitest-environment jsdom
import { accumulate } from "@quillmere/changes/file-summaries.ts";
import { change } from "@quillmere/changes/test-change.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ChangesAnswer, type ChangesClient, ChangesClientProvider } from "./changes-client.ts";
import { changesClientFromFiles } from "./files-client.ts";
import { SessionChanges, type SessionChangesProps } from "./session-changes.tsx";

const scrolled = vi.fn();
beforeEach(() => {
  Element.prototype.scrollIntoView = scrolled;
});
afterEach(() => {
  cleanup();
  localStorage.clear();
  scrolled.mockClear();
});

const edit = (path: string, fields: Partial<FileChange> = {}) =>
  change({
    path,
    toolUseId: `${path}${JSON.stringify(fields)}`,
    old: "one",
    new: "two",
    ...fields,
  });

function answerOf(changes: FileChange[], fields: Partial<ChangesAnswer> = {}): ChangesAnswer {
  const files = accumulate(changes);
  const none = { omittedFiles: 0, omittedEdits: 0, truncatedEdits: 0 };
  const settled = { failedEdits: 0, pendingEdits: 0, harnessReportsEdits: true };
  return { files, totalFiles: files.length, ...none, ...settled, gitRecords: 1, ...fields };
}

/** Shows the changes of a session whose backend answers each read as it is told. */
function show(client: Partial<ChangesClient>, props: Partial<SessionChangesProps> = {}) {
  const whole = { ...changesClientFromFiles([], "codex"), ...client };
  const page = (more: typeof props = {}) => (
    <ChangesClientProvider value={whole}>
      <SessionChanges sessionId="s" {...props} {...more} />
    </ChangesClientProvider>
  );
  const { container, rerender } = render(page());
  return {
    text: () => container.textContent?.replace(/\s+/g, " ") ?? "",
    update: (more: typeof props) => rerender(page(more)),
  };
}

test.each([
  {
    answer: answerOf([]),
    says: "Every file is back the way it was before this session.",
    switches: true,
  },
  {
    answer: answerOf([], { gitRecords: 0 }),
    says: "No file changes captured yet.",
    switches: false,
  },
  {
    answer: answerOf([], { gitRecords: 0, harnessReportsEdits: false, agent: "codex" }),
    says: "Codex sessions don't record file edits",
    switches: false,
  },
])("a session without changes says why: $says", async ({ answer, says, switches }) => {
  show({ changes: async () => answer });
  expect(await screen.findByText(says, { exact: false })).toBeTruthy();
  expect(screen.queryByRole("radio", { name: "By turn" }) !== null).toBe(switches);
});

test("totals never claim a number that nobody knows", async () => {
  const cut = edit("b.ts", { fidelity: "truncated", old: undefined, new: undefined });
  const { text, update } = show({
    changes: async ({ sessionId }) => answerOf(sessionId === "s" ? [edit("a.ts"), cut] : [cut]),
  });
  await screen.findByText("2 files changed");
  expect(text()).toContain("2 files changed +1 −1, not counting 1 truncated edit");
  update({ sessionId: "other" });
  await screen.findByText("1 file changed");
  expect(text()).toContain("1 file changed, line counts unknown");
  expect(text()).not.toContain("+0");
});

test("only the last question is answered on the page, and a failed one asks again", async () => {
  const asked: { view: string; answer: (answer: ChangesAnswer) => void; fail: () => void }[] = [];
  const { text, update } = show({
    changes: ({ view }) =>
      new Promise((answer, reject) => {
        asked.push({ view, answer, fail: () => reject(new Error("gone")) });
      }),
  });
  expect(text()).toBe("Reading what this session changed…");
  asked[0]?.answer(answerOf([edit("first.ts")]));
  fireEvent.click(await screen.findByRole("radio", { name: "By turn" }));
  update({ refreshKey: 1 });
  expect(asked.map(({ view }) => view)).toEqual(["net", "turns", "turns"]);
  asked[2]?.answer(answerOf([edit("third.ts")]));
  await screen.findByText("third.ts");
  asked[1]?.answer(answerOf([edit("second.ts")]));
  update({ refreshKey: 2 });
  asked[3]?.fail();
  await screen.findByText("Couldn’t load this session’s changes.", { exact: false });
  update({ refreshKey: 3 });
  expect(text()).toContain("third.ts");
});

test("another session's page never shows what the last one changed", async () => {
  const { text, update } = show({
    changes: ({ sessionId }) =>
      sessionId === "s" ? Promise.resolve(answerOf([edit("secret.ts")])) : new Promise(() => {}),
  });
  await screen.findByText("secret.ts");
  update({ sessionId: "other" });
  expect(text()).toBe("Reading what this session changed…");
});

test("an open file reads the edits that the answer left out, and keeps its own when that fails", async () => {
  const edits = [1, 2, 3].map((range) => edit("a.ts", { range: { start: range, end: range } }));
  const answer = answerOf(edits);
  const [file] = answer.files;
  if (file) file.changes = edits.slice(0, 1);
  const fileChanges = vi
    .fn(async () => ({ file: accumulate(edits)[0] ?? null }))
    .mockRejectedValueOnce(new Error("gone"))
    .mockResolvedValueOnce({ file: null });
  const { text } = show({ changes: async () => answer, fileChanges });
  await screen.findByText("Its counts above are still right.", { exact: false });
  expect(text()).toContain("2 edits to this file are too large to show in this view.");
  fireEvent.click(screen.getByRole("button", { name: "Collapse a.ts" }));
  fireEvent.click(screen.getByRole("button", { name: "Expand a.ts" }));
  await screen.findByText("2 edits to this file", { exact: false });
  fireEvent.click(screen.getByRole("button", { name: "Collapse a.ts" }));
  fireEvent.click(screen.getByRole("button", { name: "Expand a.ts" }));
  expect(await screen.findAllByText("Edited a.ts")).toHaveLength(3);
  expect(text()).not.toContain("too large");
});

test("an edit too large to record is read from the repository on demand, the one that was asked", async () => {
  const blobs = { root: "/work/ledger", new: "a".repeat(40) };
  const large = (toolUseId: string) =>
    edit("a.ts", { toolUseId, blobs, fidelity: "truncated", old: undefined, new: undefined });
  const answers = [{ ok: false }, { ok: true, change: edit("a.ts", { new: "the second turn" }) }];
  const fileFromRepository = vi.fn(async () => answers.shift() ?? { ok: false });
  show({
    changes: async () => answerOf([large("one"), large("two")], { readsRepository: true }),
    fileFromRepository,
  });
  const label = "Show the full diff from this machine";
  const [, second] = await screen.findAllByRole("button", { name: label });
  if (second) fireEvent.click(second);
  await screen.findByText("Couldn’t read it", { exact: false });
  if (second) fireEvent.click(second);
  expect(await screen.findByText("the second turn", { exact: false })).toBeTruthy();
  expect(screen.getAllByRole("button", { name: label })).toHaveLength(1);
  expect(fileFromRepository).toHaveBeenLastCalledWith(
    expect.objectContaining({ path: "a.ts", toolUseId: "two" }),
  );
});

test("a link opens its file and brings it into view; one commit shows its files at a time", async () => {
  const names = Array.from({ length: 12 }, (_, index) => `${index}.ts`);
  const commits = ["a", "b"].map((start) => {
    const { files } = answerOf([edit(`${start}.ts`)]);
    return { sha: start.repeat(40), files, totalFiles: 1, omittedFiles: 0 };
  });
  show(
    {
      changes: async () =>
        answerOf(
          names.map((name) => edit(name)),
          { commits },
        ),
    },
    { openAt: { path: "11.ts" } },
  );
  expect(await screen.findByRole("button", { name: "Collapse 11.ts" })).toBeTruthy();
  await waitFor(() => expect(scrolled).toHaveBeenCalled());
  fireEvent.click(screen.getByRole("button", { name: /^aaaaaaa/ }));
  expect(screen.getByRole("button", { name: "Collapse a.ts" })).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: /^bbbbbbb/ }));
  expect(screen.queryByRole("button", { name: "Collapse a.ts" })).toBeNull();
});
