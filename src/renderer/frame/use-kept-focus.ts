import { useLayoutEffect } from "react";

/** The test id of what had the focus as the last frame went; undefined when nothing had it. */
let left: string | undefined;

/**
 * Another workspace means another frame. The focus stays on the same button, though it is a new one;
 * from a button that is gone, such as the one that signed in, it goes to the workspace's name.
 */
export function useKeptFocus(): void {
  useLayoutEffect(() => {
    if (left !== undefined) (buttonOf(left) ?? buttonOf("workspace-switcher"))?.focus();
    return () => {
      const focused = document.activeElement;
      left = focused === document.body ? undefined : (focused?.getAttribute("data-testid") ?? "");
    };
  }, []);
}

const buttonOf = (testId: string): HTMLElement | undefined =>
  [...document.querySelectorAll("button")].find(({ dataset }) => dataset.testid === testId);
