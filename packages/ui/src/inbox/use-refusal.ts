import { sentenceOf } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { useIsShown } from "../screen/use-is-shown.ts";

/** Tells of a refusal where its part is gone. Answers whether anybody was there to hear. */
export type TellLate = (sentence: string) => boolean;

/**
 * Why the last write of a part was refused. Who has gone on to something else meanwhile hears of it
 * through `onLate`: else they would take it for done.
 */
export function useRefusal(onLate: TellLate) {
  const [error, setError] = useState<string>();
  const isShown = useIsShown();
  const refuse = (refusal: unknown): boolean => {
    if (!isShown.current) return onLate(sentenceOf(refusal));
    setError(sentenceOf(refusal));
    return true;
  };
  return { error, refuse, clear: () => setError(undefined) };
}
