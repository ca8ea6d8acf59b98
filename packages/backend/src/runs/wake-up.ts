import type { PayloadOf } from "@quillmere/schema/events/types.ts";
import { repositoryIdentity, repositoryKey } from "@quillmere/schema/repository.ts";
import { HARNESSES } from "@quillmere/session-runtime/harnesses.ts";
import { type FoldedSession, isNative } from "../read-models/folded-session.ts";
import { machineOf, machinesOf } from "../read-models/machines.ts";
import { latestRun } from "../read-models/run-facts.ts";
import { repositoryOf } from "../read-models/session-row.ts";
import type { Asker } from "../rights/session-roles.ts";
import { eventAt } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";

type RunSettings = Pick<
  PayloadOf<"quillmere.session.run_requested">,
  "runtimeId" | "harness" | "model" | "effort" | "repository" | "permissionMode"
>;

export interface WakeUp {
  settings: RunSettings;
  /** The session goes on from this event. */
  after: string;
  machineName: string;
}

/**
 * How the caller would let a session go on that Quillmere started: on its own machine, when that is
 * theirs and takes runs. A teammate's shared one goes on in a fork: its settings are theirs.
 */
export function wakeUp({ sql, caller }: Asker, state: FoldedSession): WakeUp | undefined {
  if (!isNative(state) || state.created?.throughGit) return undefined;
  const settings = lastSettings(sql, state) ?? firstSettings(sql, state);
  const runtime = settings && machineOf(sql, caller.principalId, settings.runtimeId);
  const after = latestRun(state)?.ended?.id ?? state.transcript.tip?.id;
  if (!settings || !runtime?.accepting || !after) return undefined;
  return { settings, after, machineName: runtime.name };
}

function lastSettings(sql: Sql, { standing }: FoldedSession): RunSettings | undefined {
  const asked = standing["quillmere.session.run_requested"]?.value;
  const event = asked === undefined ? undefined : eventAt(sql, asked);
  if (event?.type !== "quillmere.session.run_requested") return undefined;
  const { runtimeId, harness, model, effort, repository, permissionMode } = event.payload;
  return { runtimeId, harness, model, effort, repository, permissionMode };
}

/** A fork never ran: a machine of its starter that has the repository takes it up. */
function firstSettings(sql: Sql, state: FoldedSession): RunSettings | undefined {
  const fullName = repositoryIdentity(repositoryOf(state))?.fullName;
  const harness = HARNESSES.find(({ agentStamp }) => agentStamp === state.created?.agent)?.id;
  if (!state.created || !fullName || !harness) return undefined;
  const runtime = machinesOf(sql, state.created.starterId).find(
    ({ accepting, repositories }) =>
      accepting && repositories.some((name) => repositoryKey(name) === repositoryKey(fullName)),
  );
  return runtime && { runtimeId: runtime.runtimeId, harness, repository: { fullName } };
}
