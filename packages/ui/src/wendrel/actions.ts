import type { WendrelDispatchEdit } from "@quillmere/schema/assistant.ts";
import type { FollowedRun, TeamState } from "@quillmere/schema/procedures/wendrel.ts";
import { createContext, useContext } from "react";
import type { PlanDecision } from "../conversation/rows/plan-buttons.tsx";
import type { DispatchOptions } from "../dispatch/proposal.ts";

/** What became of a press on a card. A refusal is a sentence for the person. */
export type CardResult<Done = object> = ({ ok: true } & Done) | { ok: false; message: string };

/** What the cards of an answer can do. Cards do without what a host leaves out. */
export interface WendrelActions {
  apply: (
    threadId: string,
    proposalId: string,
    edits?: WendrelDispatchEdit,
  ) => Promise<CardResult<{ output?: unknown }>>;
  decline: (threadId: string, proposalId: string) => Promise<CardResult>;
  /** Undefined when it could not be read. */
  runStatus?: (
    sessionId: string,
    options?: { planFirst?: boolean },
  ) => Promise<FollowedRun | undefined>;
  dispatchOptions?: () => Promise<DispatchOptions>;
  planDecision?: (
    sessionId: string,
    decision: PlanDecision & { requestId?: string },
  ) => Promise<CardResult>;
  answerAsk?: (
    sessionId: string,
    requestId: string,
    optionId: string,
    answers?: Record<string, string>,
  ) => Promise<CardResult>;
  steer?: (sessionId: string, text: string) => Promise<CardResult>;
  teamState?: () => Promise<TeamState>;
  /** Opens a web address in the person's browser. */
  openExternal?: (address: string) => void;
}

const COULD_NOT_REACH = "Could not reach Quillmere. Try again.";

/** A call that breaks off is a refusal as well. */
export const settled = <Result extends CardResult>(
  call: Promise<Result>,
): Promise<Result | { ok: false; message: string }> =>
  call.catch(() => ({ ok: false as const, message: COULD_NOT_REACH }));

/** For cards that show the sentence of a send that fails. */
export async function orThrow(call: Promise<CardResult>): Promise<void> {
  const result = await settled(call);
  if (!result.ok) throw new Error(result.message);
}

const ActionsContext = createContext<WendrelActions | undefined>(undefined);

export const ActionsProvider = ActionsContext.Provider;

/** The actions for everything below one reply. */
export function useActions(): WendrelActions {
  const actions = useContext(ActionsContext);
  if (!actions) throw new Error("Cards of the assistant need the actions of their reply.");
  return actions;
}
