// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { reduceConversation } from "../fold/reducer.ts";
import { emptyConversation } from "../fold/state.ts";
import { agentSays, call, idAt, personSays, result } from "../fold/test-inputs.ts";
import { useEventFocus } from "./use-event-focus.ts";

const { items } = reduceConversation(emptyConversation(), [
  personSays(1, "Commit it"),
  agentSays(2, "", call("commit", "Bash")),
  agentSays(3, "", result("commit", "[main 8b31191] Show the tides")),
]);

function lookFor(eventId: string) {
  const calls = { loadOlder: vi.fn(), onFound: vi.fn(), onLost: vi.fn(), onDone: vi.fn() };
  const page = { sessionId: "s", eventId, items, hasOlder: true, loadingOlder: false, ...calls };
  const { rerender } = renderHook(useEventFocus, { initialProps: { ...page, loading: true } });
  const readPages = (count: number) => {
    for (let read = 0; read < count; read += 1) {
      rerender({ ...page, loading: false, loadingOlder: true });
      rerender({ ...page, loading: false });
    }
  };
  return { ...calls, readPages };
}

test("a page that opens at a command's result shows the command", () => {
  const { onFound, onDone, loadOlder } = lookFor(idAt(3));
  expect(onFound.mock.calls).toEqual([["commit"]]);
  expect(onDone).toHaveBeenCalledOnce();
  expect(loadOlder).not.toHaveBeenCalled();
});

test("an event that is nowhere is looked for in 20 older pages", () => {
  const { onFound, onLost, onDone, loadOlder, readPages } = lookFor("gone");
  readPages(30);
  expect(loadOlder).toHaveBeenCalledTimes(20);
  expect(onLost.mock.calls).toEqual([[true]]);
  expect(onDone).toHaveBeenCalledOnce();
  expect(onFound).not.toHaveBeenCalled();
});

test("what was remembered is shown at the words before it", () => {
  const { onFound, loadOlder, readPages } = lookFor(idAt(9));
  readPages(1);
  expect(onFound.mock.calls).toEqual([[idAt(1)]]);
  expect(loadOlder).not.toHaveBeenCalled();
});
