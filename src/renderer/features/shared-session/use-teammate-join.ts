import type { TeammateJoin, TeammateLiveRow } from "@quillmere/schema/bridge/teammates.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useEffect, useState } from "react";
import { useBridge } from "../../shell/shell-context.ts";

export type JoinState =
  | { is: "apart" }
  | { is: "joining" }
  | { is: "joined"; join: TeammateJoin }
  | { is: "failed"; sentence: string };

const APART: JoinState = { is: "apart" };

/**
 * Holds a teammate's live session for as long as the page shows it. Once it was wanted, it stays so:
 * a laptop that goes to sleep does not end the join. A failed one is not tried again.
 */
export function useTeammateJoin(
  wanted: TeammateLiveRow | undefined,
  workspace: string | null,
): JoinState {
  const { teammatesLive } = useBridge();
  const [row, setRow] = useState(wanted);
  if (wanted && !row) setRow(wanted);
  const [state, setState] = useState(APART);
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
  return state;
}
