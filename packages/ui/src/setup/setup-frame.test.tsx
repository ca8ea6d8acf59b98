// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { SetupFrame } from "./setup-frame.tsx";

afterEach(cleanup);

test("each step begins at its title, also where the screen caught the focus meanwhile", () => {
  const step = (title?: string) => (
    <div data-testid="screen" tabIndex={-1}>
      {title && <SetupFrame key={title} step="agents" title={title} />}
    </div>
  );
  const { rerender } = render(step("Your agents"));
  expect(document.activeElement?.textContent).toBe("Your agents");
  rerender(step());
  screen.getByTestId("screen").focus();
  rerender(step("A few choices"));
  expect(document.activeElement?.textContent).toBe("A few choices");
});
