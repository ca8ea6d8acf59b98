import { AttentionStatus } from "@quillmere/schema/attention.ts";
import type { TeammateStateView, TeammateTail } from "@quillmere/schema/bridge/teammates.ts";
import { teammateStateWords, teammateWordsOf } from "@quillmere/schema/teammate-state.ts";
import type { TeammateWatch } from "./teammate-watch.ts";

type Facts = Pick<TeammateWatch, "watching" | "quiet" | "ended" | "canSteer" | "activity">;

/** Where a joined session stands. `heard` is what the list of live sessions says of it. */
export function watchState(watch: Facts, name: string, heard: unknown): TeammateStateView {
  const { ended, quiet, watching, canSteer } = watch;
  const state = ended ? "ended" : quiet || !watching ? "offline" : "live";
  const facts = { state, status: statusOf(watch, heard) } as const;
  return { kind: teammateWordsOf(facts), words: teammateStateWords({ ...facts, name }), canSteer };
}

function statusOf(watch: Facts, heard: unknown): AttentionStatus {
  if (isWorking(watch)) return "running";
  const listed = AttentionStatus.safeParse(heard).data;
  // An agent that was stopped while it waited never says that it waits no more.
  if (listed === "idle" || listed === "finished" || listed === "failed") return listed;
  if (watch.activity.status?.state === "waiting") return "needs_input";
  return listed ?? "running";
}

/** How far a message gets now: while the agent works, behind its running step. */
export function watchReach(watch: Facts, { kind }: TeammateStateView): TeammateTail["reach"] {
  const { quiet, watching, canSteer } = watch;
  // A run that is over can be woken: its watch goes on.
  if (kind === "ended") return { live: false };
  if (quiet || !watching || !canSteer) return { live: true };
  return { live: true, deliversAt: isWorking(watch) ? "step" : "turn" };
}

/** The owner's agent is in the middle of its turn. */
function isWorking({ activity }: Facts): boolean {
  const state = activity.status?.state;
  return state === "thinking" || state === "tool" || state === "writing";
}
