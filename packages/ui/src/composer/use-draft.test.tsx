// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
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
