import { useLayoutEffect } from "react";

/** The test id of the button that had the focus as the last frame went. */
let left: string | undefined;

/** Another workspace means another frame. The focus stays on the same button, though it is a new one. */
export function useKeptFocus(): void {
  useLayoutEffect(() => {
    if (left) buttonOf(left)?.focus();
    return () => {
      left = document.activeElement?.getAttribute("data-testid") ?? undefined;
    };
  }, []);
}

const buttonOf = (testId: string): HTMLElement | undefined =>
  [...document.querySelectorAll("button")].find(({ dataset }) => dataset.testid === testId);
