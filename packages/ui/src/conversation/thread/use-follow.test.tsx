// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useRef } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { pretendLayout } from "./test-layout.ts";
import { ThreadList, type ThreadListHandle } from "./thread-list.tsx";
import { olderCount } from "./thread-rows.ts";
import { type FollowController, isAtBottom, useFollow } from "./use-follow.ts";

pretendLayout();
afterEach(cleanup);

let thread: FollowController;

function Thread({ needsInput = [], isEmpty }: { needsInput?: string[]; isEmpty?: boolean }) {
  const list = useRef<ThreadListHandle>(null);
  thread = useFollow({ contentVersion: 1, needsInput, list });
  const rows = ["a", 'b"\\', "c"].map((id) => ({ id }));
  if (isEmpty) return null;
  return (
    <ThreadList ref={list} label="Thread" rows={rows} scroller={thread.scrollRef}>
      {({ id }) => <button type="button">{id}</button>}
    </ThreadList>
  );
}

test("the walk through waiting items goes round and puts the focus on their first button", async () => {
  render(<Thread needsInput={['b"\\', "c"]} />);
  const visited: (string | null | undefined)[] = [];
  for (let jump = 0; jump < 3; jump += 1) {
    const id = thread.jumpToNeedsInput();
    await expect.poll(() => document.activeElement?.textContent).toBe(id);
    visited.push(id);
  }
  expect(visited).toEqual(['b"\\', "c", 'b"\\']);
  await expect.poll(() => thread.following).toBe(false);
});

test("nobody is jumped to when nothing waits", () => {
  render(<Thread needsInput={[]} />);
  expect(thread.jumpToNeedsInput()).toBeUndefined();
  expect([thread.following, screen.queryAllByRole("region").length]).toEqual([true, 1]);
});

test.each([
  { hand: "a turn of the wheel", begin: fireEvent.wheel, restMs: 0 },
  {
    hand: "a drag that rested on its way",
    begin: (scroller: HTMLElement) => fireEvent.pointerDown(scroller, { buttons: 1 }),
    restMs: 400,
  },
])("only its person lets go of a thread whose rows came later: $hand", async (person) => {
  const { rerender } = render(<Thread isEmpty />);
  rerender(<Thread />);
  const scroller = screen.getByRole("region");
  Object.defineProperties(scroller, {
    scrollHeight: { value: 1_200 },
    clientHeight: { value: 200 },
  });
  // Rows that turn out smaller move the thread up as well.
  for (const scrollTop of [1_000, 200]) fireEvent.scroll(scroller, { target: { scrollTop } });
  expect(thread.following).toBe(true);
  person.begin(scroller);
  await new Promise((resolve) => setTimeout(resolve, person.restMs));
  fireEvent.scroll(scroller, { target: { scrollTop: 100 } });
  expect(thread.following).toBe(false);
  fireEvent.pointerUp(scroller);
});

test("a plain scroller goes on to its end when a row grows, unless the person opened it", async () => {
  let grow = () => {};
  vi.stubGlobal(
    "ResizeObserver",
    class {
      constructor(tell: () => void) {
        grow = tell;
      }
      observe() {}
      disconnect() {}
    },
  );
  function Plain() {
    const { scrollRef } = useFollow({ contentVersion: 1 });
    return (
      <section ref={scrollRef} aria-label="Plain">
        <p>Row</p>
      </section>
    );
  }
  render(<Plain />);
  const scroller = screen.getByRole("region");
  Object.defineProperties(scroller, { scrollHeight: { value: 900 }, clientHeight: { value: 200 } });
  scroller.scrollTop = 0;
  fireEvent.pointerDown(scroller);
  grow();
  expect(scroller.scrollTop).toBe(0);
  await expect
    .poll(() => {
      grow();
      return scroller.scrollTop;
    })
    .toBe(900);
  vi.unstubAllGlobals();
});

test.each([
  { top: 952, is: true },
  { top: 951, is: false },
])("a thread of 1,200 px that shows 200 from $top on is at its end: $is", ({ top, is }) => {
  expect(isAtBottom(top, 200, 1_200)).toBe(is);
});

test.each([
  { before: "cd", after: "abcde", older: 2 },
  { before: "cd", after: "cde", older: 0 },
  { before: "cd", after: "abxd", older: 2 }, // the first row became another one
  { before: "cd", after: "xy", older: 0 },
  { before: "", after: "ab", older: 0 },
  { before: "^cd", after: "^abcde", older: 2 }, // "^" stays first
  { before: "^cd", after: "^cde", older: 0 },
  { before: "cd", after: "^cd", older: 1 },
])("of $after, $older came in front of $before", ({ before, after, older }) => {
  const rows = (ids: string) => [...ids].map((id) => ({ id, staysFirst: id === "^" }));
  expect(olderCount(rows(before), rows(after))).toBe(older);
});
