// @vitest-environment jsdom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ShellStateContext } from "../shell/shell-context.ts";
import { testState } from "../test-bridge.ts";
import { useScreenData } from "./use-screen-data.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/** A screen whose loads the test answers one by one, the latest last. */
function openScreen(firstKey: string) {
  const loads: PromiseWithResolvers<string>[] = [];
  const load = () => {
    const answer = Promise.withResolvers<string>();
    loads.push(answer);
    return answer.promise;
  };
  let state = testState();
  const hook = renderHook(({ key }) => useScreenData(load, key), {
    initialProps: { key: firstKey },
    wrapper: ({ children }) => <ShellStateContext value={state}>{children}</ShellStateContext>,
  });
  return {
    shown: () => {
      const { data, slow, failure } = hook.result.current;
      return data ?? (failure ? `failed: ${failure.message}` : slow ? "skeleton" : "nothing");
    },
    answer: (index: number, value: string | Error) =>
      act(async () => {
        if (value instanceof Error) loads[index]?.reject(value);
        else loads[index]?.resolve(value);
      }),
    wait: (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms)),
    reload: () => act(() => hook.result.current.reload()),
    show: (key: string) => hook.rerender({ key }),
    showInNextGeneration: (key: string) => {
      state = { ...state, generation: state.generation + 1 };
      hook.rerender({ key });
    },
  };
}

test("a quick answer shows no skeleton, a slow one does", async () => {
  const quick = openScreen("people");
  await quick.answer(0, "Ada");
  await quick.wait(1_000);
  expect(quick.shown()).toBe("Ada");

  const slow = openScreen("people");
  await slow.wait(149);
  expect(slow.shown()).toBe("nothing");
  await slow.wait(1);
  expect(slow.shown()).toBe("skeleton");
});

test("what is on show stays through a failed reload, and only a first failure shows", async () => {
  const screen = openScreen("people");
  await screen.answer(0, new Error("Offline."));
  expect(screen.shown()).toBe("failed: Offline.");
  screen.reload();
  expect(screen.shown()).toBe("nothing");
  await screen.answer(1, "Ada");
  screen.reload();
  await screen.answer(2, new Error("Offline."));
  expect(screen.shown()).toBe("Ada");
});

test("an answer for another person or workspace is not shown", async () => {
  const screen = openScreen("person:ada");
  await screen.answer(0, "Ada");
  screen.show("person:bo");
  expect(screen.shown()).toBe("nothing");
  screen.showInNextGeneration("person:bo");
  await screen.answer(1, "Bo elsewhere");
  expect(screen.shown()).toBe("nothing");
  await screen.answer(2, "Bo");
  expect(screen.shown()).toBe("Bo");
});
