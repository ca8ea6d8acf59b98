import {
  appliedDispatch,
  type WendrelDispatch,
  type WendrelDispatchEdit,
  type WendrelProposal,
  type WendrelRef,
} from "@quillmere/schema/assistant.ts";
import { DispatchDraft } from "@quillmere/schema/procedures/sessions.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import type { WriteContext } from "../context.ts";
import { sessionRow } from "../read-models/session-list.ts";
import { brokenRule, Refusal } from "../refusal.ts";
import { dispatchSession } from "../runs/dispatch.ts";
import { sessionRef } from "./refs.ts";

const UNFIT = "This run cannot start as it is set up. Change a choice and try again.";

/** Starts the run of a card as New session would, with what the person changed on the card. */
export function startProposedRun(
  context: WriteContext,
  conversationSessionId: string,
  { proposalId, input, card }: WendrelProposal,
  edits?: WendrelDispatchEdit,
): { created: WendrelRef[]; dispatch: WendrelDispatch; prompt?: string } {
  if (!card.dispatch) throw new Error("A run was proposed without its choices.");
  const dispatch = appliedDispatch(card.dispatch, edits);
  const prompt = edits?.prompt ?? card.body?.text ?? "";
  const draft = draftOf(dispatch, prompt, `proposal:${proposalId}`, input.issueId);
  const { planFirst } = dispatch;
  const { sessionId } = dispatchSession(context, { ...draft, planFirst });
  const origin = { sessionId, conversationSessionId, proposalId };
  context.append("quillmere.session.wendrel_started", origin);
  const row = sessionRow(context, sessionId);
  return {
    created: row ? [sessionRef(row)] : [],
    dispatch,
    prompt: edits?.prompt && redacted(edits.prompt),
  };
}

function draftOf(
  { target, repository, noRepository, harness, model, effort, permissionMode }: WendrelDispatch,
  prompt: string,
  idempotencyKey: string,
  issueId: unknown,
): DispatchDraft {
  if (!target) throw new Refusal("BAD_REQUEST", "Pick where this runs.");
  if (!repository && !noRepository) throw new Refusal("BAD_REQUEST", "Pick a repository.");
  const draft = DispatchDraft.safeParse({
    prompt,
    harness,
    target,
    idempotencyKey,
    repository: repository ? { fullName: repository } : undefined,
    noRepository: noRepository || undefined,
    issueRef: issueId ?? undefined,
    model: model ?? undefined,
    effort: effort ?? undefined,
    permissionMode: permissionMode ?? undefined,
  });
  if (draft.success) return draft.data;
  throw new Refusal("BAD_REQUEST", brokenRule(draft.error) ?? UNFIT);
}
