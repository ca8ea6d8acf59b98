import { useEffect, useEffectEvent, useState } from "react";
import type { PaletteContent } from "./palette-rows.ts";

/** The keys that open a row in a new tab. */
export interface HeldKeys {
  metaKey: boolean;
  ctrlKey: boolean;
}

/**
 * Who types and presses Enter at once means what is found for these words. Until that is there, the first row is
 * of earlier ones: only a row that the person has chosen, or that the words themselves name, opens at once.
 */
export function useEnter(
  { query, answer, error }: PaletteContent,
  open: (held: HeldKeys) => void,
): (held: HeldKeys, isChosen?: boolean) => void {
  const [pressed, setPressed] = useState<{ query: string; held: HeldKeys }>();
  const words = query.trim();
  const isBehind = words !== "" && answer?.query !== words && !error;
  const settle = useEffectEvent(() => {
    if (pressed?.query === query && !error) open(pressed.held);
    setPressed(undefined);
  });
  useEffect(() => {
    if (pressed && !isBehind) settle();
  }, [pressed, isBehind]);
  return ({ metaKey, ctrlKey }, isChosen = false) => {
    const held = { metaKey, ctrlKey };
    if (isChosen || !isBehind) open(held);
    else setPressed({ query, held });
  };
}
