import type { TeammateJoin, TeammateLiveRow } from "@quillmere/schema/bridge/teammates.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useCallback, useEffect, useState } from "react";
import { useBridge } from "../../shell/shell-context.ts";

type JoinState =
  | { is: "apart" }
  | { is: "joining" }
  | { is: "joined"; join: TeammateJoin }
  /** The reader may not follow it now, and perhaps later. */
  | { is: "out"; join: TeammateJoin; sentence: string }
  | { is: "failed"; sentence: string };

const APART = { is: "apart" } as const;
/** How often somebody who was shut out knocks. */
const KNOCK_MS = 5_000;

/**
 * Holds a teammate's live session for as long as the page shows it. Once it was wanted, it stays so:
 * a laptop that goes to sleep does not end the join. A failed one is not tried again.
 */
export function useTeammateJoin(wanted: TeammateLiveRow | undefined, workspace: string | null) {
  const { teammatesLive } = useBridge();
  const [row, setRow] = useState(wanted);
  if (wanted && !row) setRow(wanted);
  const [state, setState] = useState<JoinState>(APART);
  useEffect(() => {
    if (!row) return;
    const { sessionId, person } = row;
    const leave = ({ handle }: TeammateJoin) => teammatesLive.leave(handle).catch(() => {});
    let isShown = true;
    setState({ is: "joining" });
    const joining = teammatesLive.open(sessionId, person.id, person.name ?? "", workspace);
    joining.then(
      (join) => isShown && setState({ is: "joined", join }),
      (failure: unknown) => isShown && setState({ is: "failed", sentence: ipcSentence(failure) }),
    );
    return () => {
      isShown = false;
      // Also a join that arrives only now: no hold outlives its page.
      joining.then(leave, () => {});
    };
  }, [teammatesLive, row, workspace]);
  /** The page stands as if the session were opened only now, and could not be joined. */
  const shutOut = useCallback(
    (sentence: string) =>
      setState((now) => (now.is === "joined" ? { ...now, is: "out", sentence } : now)),
    [],
  );
  const join = state.is === "out" ? state.join : undefined;
  useEffect(() => {
    if (!join) return;
    let isOut = true;
    const knock = () =>
      teammatesLive.tail(join.handle, null, undefined).then(
        (tail) => isOut && !tail.shutOut && setState({ is: "joined", join }),
        () => {},
      );
    const timer = setInterval(() => void knock(), KNOCK_MS);
    return () => {
      isOut = false;
      clearInterval(timer);
    };
  }, [join, teammatesLive]);
  return { joining: state, shutOut };
}
