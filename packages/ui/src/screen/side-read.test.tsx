// @vitest-environment jsdom
import { act, cleanup, render } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SideReadBoundary, useSideRead } from "./side-read.tsx";

afterEach(cleanup);

type Read = string | Promise<string>;

const Value = ({ read }: { read: Read }) => <b>{useSideRead(read)}</b>;

const part = (read: Read) => (
  <SideReadBoundary read={read} fallback="waiting" failed={(error) => `failed: ${error}`}>
    <Value read={read} />
  </SideReadBoundary>
);

test("a part waits, fails and starts again with the next read", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const { container, rerender } = render(part("here"));
  const show = (read: Read) => act(async () => rerender(part(read)));
  expect(container.textContent).toBe("here");

  const { promise, resolve } = Promise.withResolvers<string>();
  await show(promise);
  expect(container.textContent).toContain("waiting");
  await act(async () => resolve("landed"));
  expect(container.textContent).toBe("landed");

  await show(Promise.reject("no network"));
  expect(container.textContent).toBe("failed: no network");
  await show(new Promise(() => undefined));
  expect(container.textContent).toBe("waiting");
});
