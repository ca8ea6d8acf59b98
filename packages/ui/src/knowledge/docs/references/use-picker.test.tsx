// @vitest-environment jsdom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { DocsApi } from "../api.ts";
import { type DocsHost, DocsHostProvider } from "../host.tsx";
import { usePicker } from "./use-picker.ts";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("Enter takes no choice that was found for earlier words: it stays a line break", async () => {
  vi.useFakeTimers();
  const search: DocsApi["search"] = async (query) => [
    { type: "issue", id: query, ref: "W-1", title: `The ${query}s`, score: 1 },
  ];
  const host = { api: { search } } as DocsHost;
  const picked: string[] = [];
  const { result, rerender } = renderHook(
    (query: string) =>
      usePicker({
        mention: { start: 0, query },
        onPick: ({ label }) => picked.push(label),
        onDismiss: () => {},
      }),
    {
      initialProps: "Tid",
      wrapper: ({ children }) => <DocsHostProvider host={host}>{children}</DocsHostProvider>,
    },
  );
  const pause = () => act(() => vi.advanceTimersByTimeAsync(1_000));
  const enter = () => result.current.press({ key: "Enter" });
  await pause();
  rerender("boat");
  expect(enter()).toBe(false);
  await pause();
  expect(enter()).toBe(true);
  rerender("boats");
  expect(enter()).toBe(true);
  expect(picked).toEqual(["The boats", "The boats"]);
});
