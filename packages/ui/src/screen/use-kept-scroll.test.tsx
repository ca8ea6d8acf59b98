// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useKeptScroll } from "./use-kept-scroll.ts";

afterEach(cleanup);

function Part({ name }: { name: string }) {
  return <section ref={useKeptScroll(name)} aria-label={name} />;
}

test("a part that comes back stands where it was left, another one at its top", () => {
  render(<Part name="Rates" />);
  const part = screen.getByLabelText("Rates");
  part.scrollTop = 300;
  fireEvent.scroll(part);
  cleanup();
  render(<Part name="Rates" />);
  render(<Part name="Refunds" />);
  expect(screen.getByLabelText("Rates").scrollTop).toBe(300);
  expect(screen.getByLabelText("Refunds").scrollTop).toBe(0);
});
