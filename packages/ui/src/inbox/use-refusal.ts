import { sentenceOf } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { useIsShown } from "../screen/use-is-shown.ts";

/**
 * Why the last write of a part was refused. Who has gone on to something else meanwhile hears of it
 * through `onLate`: else they would take it for done.
 */
export function useRefusal(onLate: (sentence: string) => void) {
  const [error, setError] = useState<string>();
  const isShown = useIsShown();
  const refuse = (refusal: unknown) => {
    if (isShown.current) setError(sentenceOf(refusal));
    else onLate(sentenceOf(refusal));
  };
  return { error, refuse, clear: () => setError(undefined) };
}
