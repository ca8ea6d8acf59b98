import { type ReactNode, useCallback, useEffect, useLayoutEffect, useReducer, useRef } from "react";
import { AwaitedReadsContext, type BeginWait } from "../live/awaited-reads.ts";
import { ListSkeleton } from "./screen-states.tsx";

/** Reads that answer within this time show no placeholder. */
const SHORT_MS = 150;
/** After this long what is there shows, and the rest comes when it comes. */
const LONG_MS = 1_000;

export interface InOnePieceProps {
  /** It waits for more than the reads of what is inside. */
  isWaiting?: boolean;
  children: ReactNode;
}

/** How far it is; it never goes back. */
const [BEGUN, WAITING, SLOW, WHOLE] = [0, 1, 2, 3];

/**
 * Shows parts that are read one by one when all are there: none of them pushes the others away. Until then they
 * have their places, so that one can be scrolled to.
 */
export function InOnePiece({ isWaiting = false, children }: InOnePieceProps) {
  const waits = useRef(0);
  const [stage, goTo] = useReducer(Math.max, BEGUN);
  const [, look] = useReducer((count: number) => count + 1, 0);
  const begin = useCallback<BeginWait>(() => {
    waits.current += 1;
    return () => {
      waits.current -= 1;
      look();
    };
  }, []);
  // Before the page is painted: what is known already was never hidden, and can take the focus as it comes.
  useLayoutEffect(() => goTo(waits.current > 0 || isWaiting ? WAITING : WHOLE));
  useEffect(() => {
    const timers = [setTimeout(() => goTo(SLOW), SHORT_MS), setTimeout(() => goTo(WHOLE), LONG_MS)];
    return () => timers.forEach(clearTimeout);
  }, []);
  const isHidden = stage === WAITING || stage === SLOW;
  return (
    <AwaitedReadsContext value={begin}>
      {stage === SLOW && (
        <div style={{ height: 0 }}>
          <ListSkeleton rows={5} />
        </div>
      )}
      <div style={{ display: "contents", visibility: isHidden ? "hidden" : undefined }}>
        {children}
      </div>
    </AwaitedReadsContext>
  );
}
