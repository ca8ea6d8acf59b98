import { useCallback } from "react";
import { classifyHref } from "./tab-kinds.ts";
import { useTabs } from "./tabs-provider.tsx";

/** Takes away the tab of a thing that is deleted, by the address of its page. */
export function useForgetTab(): (href: string) => void {
  const forget = useTabs()?.forget;
  return useCallback(
    (href) => {
      const key = classifyHref(href)?.key;
      if (key) forget?.(key);
    },
    [forget],
  );
}
