import type {
  WendrelDispatch,
  WendrelDispatchEdit,
  WendrelProposal,
  WendrelRef,
  WendrelTurnRecord,
} from "@quillmere/schema/assistant.ts";
import type { ProposalAnswer, StartedRun } from "@quillmere/schema/procedures/wendrel.ts";
import type { WriteContext } from "../context.ts";
import { notFound, Refusal } from "../refusal.ts";
import { factWithKey } from "../store/event-log.ts";
import type { Sql } from "../store/sql.ts";
import { assignAsProposed, createProposedIssue, saveProposedDoc } from "./apply-change.ts";
import { needConversation } from "./conversation.ts";
import { keptProposal } from "./proposals.ts";
import { startProposedRun } from "./start-proposed-run.ts";

type Decision = NonNullable<WendrelTurnRecord["decision"]>;

interface Named {
  threadId: string;
  proposalId: string;
}

/** What came of a proposal, and for a run the choices and the changed prompt that it started with. */
interface Applied {
  created: WendrelRef[];
  dispatch?: WendrelDispatch;
  prompt?: string;
}

type Work = (
  context: WriteContext,
  conversationId: string,
  proposal: WendrelProposal,
  edits?: WendrelDispatchEdit,
) => Applied;

/** What an Apply does, by the tool that proposed it. */
const WORK: Record<string, Work> = {
  dispatch_session: startProposedRun,
  draft_issue: createProposedIssue,
  assign_issue: assignAsProposed,
  save_doc: saveProposedDoc,
};

/** Does what the card says, once: a second Apply gets the first output. */
export function applyProposal(
  context: WriteContext,
  { edits, ...named }: Named & { edits?: WendrelDispatchEdit },
): ProposalAnswer {
  const proposal = proposalOf(context, named);
  const decided = decisionOn(context.sql, named.proposalId);
  if (decided?.outcome === "declined") return refused("This was declined already.");
  if (decided) return { ok: true, output: outputOf(decided) };
  const work = WORK[proposal.tool];
  if (!work) return refused("This cannot be applied here. Ask Wendrel again.");
  // A refusal takes back whatever was written before it.
  context.sql.run`SAVEPOINT applying`;
  try {
    const applied = work(context, named.threadId, proposal, edits);
    const decision = { proposalId: named.proposalId, outcome: "applied", ...applied } as const;
    record(context, named, decision, `Applied: ${proposal.card.title}`);
    return { ok: true, output: outputOf(decision) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    context.sql.run`ROLLBACK TO applying`;
    return refused(error.message);
  } finally {
    context.sql.run`RELEASE applying`;
  }
}

export function declineProposal(context: WriteContext, named: Named): ProposalAnswer {
  const { card } = proposalOf(context, named);
  const decided = decisionOn(context.sql, named.proposalId);
  if (decided?.outcome === "applied") return refused("This was applied already.");
  if (!decided) {
    const decision = { proposalId: named.proposalId, outcome: "declined" } as const;
    record(context, named, decision, `Declined: ${card.title}`);
  }
  return { ok: true };
}

function proposalOf(context: WriteContext, { threadId, proposalId }: Named): WendrelProposal {
  needConversation(context, threadId);
  const proposal = keptProposal(context.sql, threadId, proposalId);
  if (!proposal) throw notFound();
  return proposal;
}

/** The log says what became of a proposal, for good. */
function decisionOn(sql: Sql, proposalId: string): Decision | undefined {
  const event = factWithKey(sql, keyOf(proposalId));
  return event?.type === "quillmere.session.message_posted"
    ? event.payload.wendrel?.decision
    : undefined;
}

function record(
  context: WriteContext,
  { threadId: sessionId, proposalId }: Named,
  decision: Decision,
  text: string,
): void {
  context.append(
    "quillmere.session.message_posted",
    { sessionId, messageId: keyOf(proposalId), role: "user", text, wendrel: { decision } },
    { key: keyOf(proposalId) },
  );
}

function outputOf({ created = [], dispatch }: Decision): StartedRun | { created: WendrelRef[] } {
  const [session] = created;
  if (!dispatch || !session) return { created };
  return { sessionId: session.id, entityId: session.id, queued: null };
}

function keyOf(proposalId: string): string {
  return `decision:${proposalId}`;
}

function refused(message: string): ProposalAnswer {
  return { ok: false, message };
}
