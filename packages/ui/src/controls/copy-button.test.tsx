// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CopyButton } from "./copy-button.tsx";

const writeText = vi.fn(async (_text: string) => undefined);

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("navigator", { clipboard: { writeText } });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const name = () => screen.getByRole("button").getAttribute("aria-label");
const copy = () => act(async () => fireEvent.click(screen.getByRole("button")));
const wait = (ms: number) => act(async () => vi.advanceTimersByTime(ms));

test("a second copy keeps the word for its own two seconds", async () => {
  render(<CopyButton text="npm test" />);
  await copy();
  await wait(1_500);
  await copy();
  await wait(1_900);
  expect(name()).toBe("Copied");
  await wait(100);
  expect(name()).toBe("Copy");
});

test("a refused clipboard says nothing", async () => {
  writeText.mockRejectedValueOnce(new Error("denied"));
  const onCopied = vi.fn();
  render(<CopyButton text="npm test" onCopied={onCopied} />);
  await copy();
  expect([name(), onCopied.mock.calls.length]).toEqual(["Copy", 0]);
});
