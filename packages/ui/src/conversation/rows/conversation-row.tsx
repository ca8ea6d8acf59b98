import type { SessionFolders } from "@quillmere/changes/session-paths.ts";
import { memo } from "react";
import type { MessageItem, QuestionItem } from "../fold/item.ts";
import type { ConversationRow } from "../thread/thread-model.ts";
import { ActivityLine, toolCallOf } from "./activity-group.tsx";
import type { AnswerPermission } from "./answers.ts";
import type { MessageDelivery } from "./delivery-line.ts";
import { FinalSummary, type FinalSummaryProps } from "./final-summary.tsx";
import { LiveActivityLine } from "./live-activity-line.tsx";
import { NoticeRow } from "./notice-row.tsx";
import { PermissionCard } from "./permission-card.tsx";
import { PlanSteps } from "./plan-steps.tsx";
import { QuestionCard } from "./question-card.tsx";
import type { TimelineEvent } from "./timeline-event.ts";
import { TimelineEventRow } from "./timeline-event-row.tsx";
import { ToolChip } from "./tool-chip.tsx";

/** What all rows of a thread share. It stays the same object while nothing of it changes. */
export interface RowContext {
  root?: SessionFolders;
  agent?: string | null;
  meId?: string | null;
  humanName?: string | null;
  nameOf?: (principalId: string) => string | undefined;
  machineName?: (runtimeId: string) => string | undefined;
  /** The agent asks in its person's own terminal, and hears answers only there. */
  asksInTerminal?: boolean;
  /** Whose answer the agent needs, if not the reader's. */
  answerer?: string;
  onAnswerQuestion?: (text: string) => Promise<unknown>;
  onAnswerPermission?: AnswerPermission;
  onForkFrom?: (eventId: string) => void;
}

export interface ConversationRowProps {
  row: Exclude<ConversationRow, { kind: "top" }>;
  context: RowContext;
  /** Older history may still come in front of it. */
  isFirst: boolean;
  highlight: boolean;
  delivery?: MessageDelivery;
  /** For the closing line alone. */
  summary?: Omit<FinalSummaryProps, "answerer">;
}

/** One row of a conversation. */
export const ConversationRowView = memo(function ConversationRowView(props: ConversationRowProps) {
  const { row, context, isFirst, highlight, delivery, summary } = props;
  const { agent, root, nameOf } = context;
  switch (row.kind) {
    case "message":
      return (
        <TimelineEventRow
          {...speakerProps(context)}
          event={messageEvent(row.item)}
          authorName={named(row.item.actorPrincipalId, nameOf)}
          showHeader={row.showHeader}
          first={isFirst}
          highlight={highlight}
          delivery={delivery}
          onForkFrom={context.onForkFrom}
        />
      );
    case "notice":
      return row.item.fact === "interrupted" ? (
        <TimelineEventRow
          {...speakerProps(context)}
          event={{
            id: row.item.id,
            type: "quillmere.session.interrupted",
            payload: {},
            occurredAt: row.item.at,
            actorPrincipalId: row.item.actorPrincipalId,
          }}
          authorName={named(row.item.actorPrincipalId, nameOf)}
          first={isFirst}
        />
      ) : (
        <NoticeRow
          notice={row.item}
          actorName={named(row.item.actorPrincipalId, nameOf)}
          machineName={row.item.runtimeId && context.machineName?.(row.item.runtimeId)}
        />
      );
    case "activity":
      return <ActivityLine steps={row.item.steps} root={root} live={row.isLive} />;
    case "edit":
      return <ToolChip call={toolCallOf(row.step)} agent={agent} />;
    case "plan":
      return <PlanSteps {...row.item} />;
    case "question":
      return <Question item={row.item} context={context} />;
    case "permission":
      return (
        <PermissionCard item={row.item} nameOf={nameOf} onAnswer={context.onAnswerPermission} />
      );
    case "summary":
      return summary ? <FinalSummary {...summary} answerer={context.answerer} /> : null;
    case "asked": {
      const payload = { role: "user", text: row.text, agent };
      return (
        <TimelineEventRow
          {...speakerProps(context)}
          event={{ id: row.id, type: MESSAGE, occurredAt: row.at, payload }}
          authorName={named(row.by, nameOf)}
          first={isFirst}
        />
      );
    }
    case "draft": {
      const payload = { role: "assistant", text: row.draft.text, agent };
      return (
        <TimelineEventRow
          {...speakerProps(context)}
          event={{ id: row.id, type: MESSAGE, occurredAt: row.at, payload }}
          showHeader={row.showHeader}
          first={isFirst}
          growing
        />
      );
    }
    case "status":
      return <LiveActivityLine status={row.status} agent={agent} answerer={context.answerer} />;
  }
});

const MESSAGE = "quillmere.session.message_posted";

function speakerProps({ humanName, meId, nameOf, agent }: RowContext) {
  return { humanName, mePrincipalId: meId, nameOf, agent };
}

function named(id: string | null | undefined, nameOf: RowContext["nameOf"]): string | undefined {
  return id ? nameOf?.(id) : undefined;
}

/** Each item once, so that what is worked out of its text is worked out once. */
const events = new WeakMap<MessageItem, TimelineEvent>();

function messageEvent(item: MessageItem): TimelineEvent {
  const known = events.get(item);
  if (known) return known;
  const { id, at: occurredAt, actorPrincipalId, text, role, mentions } = item;
  const { origin, target, agent, sentBy } = item;
  const payload = { text, role, mentions, origin, target, agent, sentBy };
  const event = { id, type: MESSAGE, occurredAt, actorPrincipalId, payload };
  events.set(item, event);
  return event;
}

function Question({ item, context }: { item: QuestionItem; context: RowContext }) {
  const { nameOf, asksInTerminal, onAnswerQuestion, onAnswerPermission } = context;
  const { state, mode, askRequestId } = item;
  const answer = state === "open" && askRequestId ? onAnswerPermission : undefined;
  return (
    <QuestionCard
      item={item}
      nameOf={nameOf}
      asksInTerminal={asksInTerminal}
      onAnswer={state === "open" ? onAnswerQuestion : undefined}
      onAnswerAsk={
        answer && askRequestId ? (given) => answer(askRequestId, "answer", given) : undefined
      }
      onDecidePlan={
        answer && askRequestId && mode === "plan"
          ? ({ decision, feedback }) =>
              answer(askRequestId, decision, feedback ? { feedback } : undefined)
          : undefined
      }
    />
  );
}
