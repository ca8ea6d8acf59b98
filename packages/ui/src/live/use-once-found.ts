import { useEffect, useEffectEvent, useState } from "react";

/**
 * For who types and presses Enter at once: what stands there was found for earlier words. Takes what is found for
 * these once it is there, unless they change before.
 */
export function useOnceFound<Press>(
  words: string,
  isBehind: boolean,
  take: (press: Press) => void,
): (press: Press) => void {
  const [awaited, setAwaited] = useState<{ words: string; press: Press }>();
  const settle = useEffectEvent(() => {
    if (awaited?.words === words) take(awaited.press);
    setAwaited(undefined);
  });
  useEffect(() => {
    if (awaited && !isBehind) settle();
  }, [awaited, isBehind]);
  return (press) => setAwaited({ words, press });
}
