// @vitest-environment jsdom

import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useStillPage } from "./use-still-page.ts";

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

/** A row of 50 px below as many others as `above` says. */
function Page({ above }: { above: number }) {
  const { page } = useStillPage();
  return (
    <div ref={page} data-testid="page">
      <ul>
        <li data-above={above}>Tides</li>
      </ul>
    </div>
  );
}

function showPage() {
  // The test page lays nothing out.
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockImplementation(function (this: Element) {
    const { scrollTop = 0 } = this.closest("[data-testid=page]") ?? {};
    return new DOMRect(0, Number(this.getAttribute("data-above")) * 50 - scrollTop, 100, 50);
  });
  const { rerender } = render(<Page above={0} />);
  return (above: number) => rerender(<Page above={above} />);
}

test.each([
  { pointer: "that moved there", signs: ["pointerOver", "pointerMove"], scrolled: 50 },
  { pointer: "at rest, which the row came in under", signs: ["pointerOver"], scrolled: 0 },
] as const)("with a pointer $pointer, the page scrolls by $scrolled", ({ signs, scrolled }) => {
  const show = showPage();
  for (const sign of signs) fireEvent[sign](screen.getByText("Tides"));
  show(1);
  expect(screen.getByTestId("page").scrollTop).toBe(scrolled);
});
