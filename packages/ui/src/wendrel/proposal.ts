import {
  type WendrelCard,
  type WendrelCardField,
  type WendrelDispatch,
  type WendrelProposal,
  WendrelRef,
} from "@quillmere/schema/assistant.ts";
import { permissionModeValue } from "@quillmere/schema/permission-modes.ts";
import { dispatchHarness } from "../dispatch/dispatch-harnesses.ts";
import { timeAgo } from "../format/time.tsx";
import { fieldsOf } from "../live/fields.ts";
import type { ProposalDecision } from "./recorded-conversation.ts";

/** A card is open while it is idle or has failed. */
export type ProposalState =
  | { state: "idle" | "applying" | "declining" }
  | { state: "failed"; message: string }
  | { state: "decided"; decision: ProposalDecision };

export const isOpen = ({ state }: ProposalState): boolean => state === "idle" || state === "failed";

/** A run that a proposal started. */
export interface StartedSession {
  sessionId: string;
  entityId?: string;
  /** It waits for a sandbox. */
  queued: boolean;
  planFirst: boolean;
}

/** What an Apply made, as it says so itself. */
export function madeBy(output: unknown): readonly WendrelRef[] {
  const { created } = fieldsOf(output);
  return WendrelRef.array().safeParse(created).data ?? [];
}

/** "Applied by Ada, 4m ago". */
export function decidedLine(
  { outcome, by, at }: ProposalDecision,
  nameOf: ((principalId: string) => string | undefined) | undefined,
  now: number,
): string {
  const word = outcome === "applied" ? "Applied" : "Declined";
  const name = by && nameOf?.(by);
  const ago = timeAgo(at, now);
  return `${word}${name ? ` by ${name}` : ""}${ago ? `, ${ago}` : ""}`;
}

export function startedSession(
  { tool }: WendrelProposal,
  { output, created, dispatch }: ProposalDecision,
): StartedSession | undefined {
  const planFirst = dispatch?.planFirst ?? false;
  if (output !== undefined && tool === "dispatch_session") {
    const { sessionId, entityId, queued } = fieldsOf(output);
    if (typeof sessionId !== "string") return undefined;
    return {
      sessionId,
      entityId: typeof entityId === "string" ? entityId : undefined,
      queued: queued !== undefined && queued !== null,
      planFirst,
    };
  }
  const session = created.find(({ kind }) => kind === "session");
  if (!session) return undefined;
  const path = session.href.split("?")[0] ?? "";
  return { sessionId: session.id, entityId: path.split("/").at(-1), queued: false, planFirst };
}

/** The facts of a decided run: where the person could choose, what it was started with. */
export function ranFields(
  { fields, dispatch: proposed }: WendrelCard,
  ran: WendrelDispatch,
): WendrelCardField[] {
  const machine = machineOf(ran);
  const isOther = machine !== undefined && machine !== machineOf(proposed);
  return fields.flatMap((field) => {
    // Only the machine that was proposed has its name on the card.
    if (isOther && field.label === "Where") return [];
    const value = ranValue(field, ran);
    return value === undefined ? [] : [{ ...field, value }];
  });
}

const machineOf = (dispatch: WendrelDispatch | undefined): string | undefined =>
  dispatch?.target?.kind === "runtime" ? dispatch.target.runtimeId : undefined;

/** Undefined for what has no meaning where the run went. */
function ranValue({ label, value }: WendrelCardField, ran: WendrelDispatch): string | undefined {
  const { target, repository, harness, model, permissionMode, planFirst } = ran;
  const known = dispatchHarness(harness);
  switch (label) {
    case "Repository":
      return repository ?? "None (an empty folder)";
    case "Agent":
      return known?.name ?? harness;
    case "Where":
      return target?.kind === "cloud" ? "In the cloud (a hosted sandbox)" : value;
    case "Model":
      return known?.models.find(({ id }) => id === model)?.label ?? model ?? "Its default";
    case "Mode":
      return target?.kind === "runtime" ? permissionModeValue(harness, permissionMode) : undefined;
    case "Plan review":
      return planFirst ? value : "Off: the agent started right away.";
    default:
      return value;
  }
}
