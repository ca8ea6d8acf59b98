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

test("Enter takes what is found for the words that stand there, not for earlier ones", async () => {
  vi.useFakeTimers();
  const search: DocsApi["search"] = async (query) => [
    { type: "issue", id: query, ref: query === "tide" ? "W-1" : "W-2", title: query, score: 1 },
  ];
  const host = { api: { search } } as DocsHost;
  const picked: string[] = [];
  const { result, rerender } = renderHook(
    (query: string) =>
      usePicker({
        mention: { start: 0, query },
        onPick: ({ insert }) => picked.push(insert),
        onDismiss: () => {},
      }),
    {
      initialProps: "tide",
      wrapper: ({ children }) => <DocsHostProvider host={host}>{children}</DocsHostProvider>,
    },
  );
  const pause = () => act(() => vi.advanceTimersByTimeAsync(1_000));
  const press = (key: string) => act(() => void result.current.press({ key }));
  await pause();
  rerender("boats");
  press("Enter");
  expect(picked).toEqual([]);
  await pause();
  expect(picked).toEqual(["W-2"]);
  rerender("tide");
  press("Enter");
  rerender("tides");
  await pause();
  expect(picked).toEqual(["W-2"]);
});
