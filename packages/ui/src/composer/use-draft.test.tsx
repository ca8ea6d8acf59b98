// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { readDraft, writeDraft } from "./drafts.ts";
import { useDraft } from "./use-draft.ts";

test("a field that has gone takes no later words away when its message is answered", () => {
  vi.useFakeTimers();
  const { result, unmount } = renderHook(() => useDraft("place"));
  const [, write] = result.current;
  unmount();
  write("");
  writeDraft("place", "The next thought", Date.now());
  vi.runAllTimers();
  expect(readDraft("place", Date.now())).toBe("The next thought");
});

test("a window that has sent its words takes away none that another one has written since", () => {
  vi.useFakeTimers();
  const { result } = renderHook(() => useDraft("shared"));
  act(() => result.current[1]("Mine"));
  vi.runAllTimers();
  writeDraft("shared", "Of another window", Date.now());
  act(() => result.current[1](""));
  vi.runAllTimers();
  expect(readDraft("shared", Date.now())).toBe("Of another window");
});
