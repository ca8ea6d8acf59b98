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

/** Shows parts that are read one by one when all are there: none of them pushes the others away. */
export function InOnePiece({ isWaiting = false, children }: InOnePieceProps) {
  const waits = useRef(0);
  const [stage, goTo] = useReducer(laterStage, "new");
  const [, look] = useReducer((count: number) => count + 1, 0);
  const begin = useCallback<BeginWait>(() => {
    waits.current += 1;
    return () => {
      waits.current -= 1;
      look();
    };
  }, []);
  useLayoutEffect(() => {
    if (waits.current === 0 && !isWaiting) goTo("whole");
  });
  useEffect(() => {
    const timers = [
      setTimeout(() => goTo("slow"), SHORT_MS),
      setTimeout(() => goTo("whole"), LONG_MS),
    ];
    return () => timers.forEach(clearTimeout);
  }, []);
  return (
    <AwaitedReadsContext value={begin}>
      {stage === "slow" && <ListSkeleton rows={5} />}
      <div style={{ display: stage === "whole" ? "contents" : "none" }}>{children}</div>
    </AwaitedReadsContext>
  );
}

type Stage = "new" | "slow" | "whole";

/** What has shown stays. */
const laterStage = (stage: Stage, next: Stage): Stage => (stage === "whole" ? stage : next);
