import { createContext, useContext, useLayoutEffect } from "react";

/** Tells whoever stands around that something is read for the first time; answers what ends it. */
export type BeginWait = () => () => void;

export const AwaitedReadsContext = createContext<BeginWait | undefined>(undefined);

/** Before the page is painted: what one read brings may begin the next one. */
export function useAwaited(isWaiting: boolean): void {
  const begin = useContext(AwaitedReadsContext);
  useLayoutEffect(() => (isWaiting ? begin?.() : undefined), [begin, isWaiting]);
}
