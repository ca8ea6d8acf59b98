// @vitest-environment jsdom
import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useConfirmedClear } from "./use-confirmed-clear.ts";

test("who clears the context of others sees their names first", async () => {
  const sent = vi.fn(async () => {});
  const { result, rerender } = renderHook(({ others }) => useConfirmedClear(others, sent), {
    initialProps: { others: ["Ben"] },
  });
  await expect(result.current("/clear")).rejects.toThrow("Ben is in this session too.");
  rerender({ others: ["Ben", "Cleo"] });
  await expect(result.current("/clear")).rejects.toThrow("Ben and Cleo are in this session too.");
  expect(sent).not.toHaveBeenCalled();
  await result.current("/clear");
  expect(sent).toHaveBeenLastCalledWith("/clear", undefined, ["Ben", "Cleo"]);
  rerender({ others: [] });
  await result.current("/clear");
  expect(sent).toHaveBeenCalledTimes(2);
});
