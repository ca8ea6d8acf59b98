import type { GraphNeighbor } from "@quillmere/schema/procedures/graph.ts";
import type { WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { TriangleAlert } from "lucide-react";
import { type ReactNode, useRef } from "react";
import { RelativeTime } from "../format/time.tsx";
import { useLostFocus } from "../keyboard/lost-focus.ts";
import { docHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { AgentGlyph } from "../marks/agent.tsx";
import { Rail, RailCaption } from "../screen/rail.tsx";
import { RUN_LABEL, type RunState } from "../session-state/run-state.ts";
import { toLinks } from "./connected-links.ts";
import { ConnectedRail } from "./connected-rail.tsx";
import styles from "./details-rail.module.css";
import { RunStateDot } from "./run-state-dot.tsx";
import { AlsoMentioned, WorkChip } from "./work-chip.tsx";

/** By this the header's button names what it opens. */
export const RAIL_ID = "session-details";

export interface SessionDetailsRailProps {
  open: boolean;
  /** The run's sentence and the linked issue are still to come: they keep their places free. */
  isReading?: boolean;
  runState: RunState;
  /** In place of the state's own word. */
  stateLabel?: string;
  elapsed?: string;
  /** Where the run stands. */
  sentence?: string;
  live?: boolean;
  runControls?: ReactNode;
  work?: WorkLink | null;
  /** False where issues have no place. */
  linkedIssue?: boolean;
  /** Attaches the session to an issue. */
  attach?: ReactNode;
  alsoMentioned?: readonly string[];
  /** The agent's name. */
  harness: string;
  repository?: string | null;
  startedAt?: string | null;
  /** The assistant's conversation that it was started from. */
  startedFrom?: { href: string; title?: string } | null;
  kind?: "native" | "captured";
  /** More rows of facts. */
  filing?: ReactNode;
  docs?: ReactNode;
  knowledge?: { line: string } | null;
  writtenUp?: readonly { entityId: string; title: string }[];
  neighbors?: readonly GraphNeighbor[];
}

/** What is known of a session beside its conversation. */
export function SessionDetailsRail(props: SessionDetailsRailProps) {
  const { open, isReading = false, runState, elapsed, sentence, live = false, knowledge } = props;
  const { work, linkedIssue = true, writtenUp = [], neighbors = [] } = props;
  if (!open) return null;
  const named = work ? [work.ref] : [];
  return (
    <Rail id={RAIL_ID} label="About this session" width={296} className={styles.rail}>
      <p
        className={styles.state}
        data-state={runState}
        data-unread={isReading && !props.stateLabel && runState === "left-open"}
      >
        <RunStateDot state={runState} />
        <b>{props.stateLabel ?? RUN_LABEL[runState]}</b>
        {elapsed && <time>{elapsed}</time>}
      </p>
      {(sentence || isReading) && (
        <p className={styles.sentence} data-live={live}>
          {sentence}
        </p>
      )}
      {props.runControls}
      {linkedIssue && (
        <>
          <RailCaption>Linked issue</RailCaption>
          <div className={styles.linked}>
            {work && <WorkChip work={work} />}
            {!work && (isReading ? <p /> : <Unlinked attach={props.attach} />)}
          </div>
          <AlsoMentioned refs={props.alsoMentioned ?? []} />
        </>
      )}
      <Facts {...props} />
      {props.docs}
      {writtenUp.length > 0 ? (
        <>
          <RailCaption>Written up in Knowledge</RailCaption>
          {writtenUp.map((doc) => (
            <UiLink key={doc.entityId} href={docHref(doc)} className={styles.written}>
              {doc.title}
            </UiLink>
          ))}
        </>
      ) : (
        knowledge && (
          <>
            <RailCaption>Knowledge</RailCaption>
            <p className={styles.knowledge}>{knowledge.line}</p>
          </>
        )
      )}
      {toLinks(neighbors, named).length > 0 && (
        <>
          <RailCaption>Connected</RailCaption>
          <ConnectedRail neighbors={neighbors} leftOut={named} />
        </>
      )}
    </Rail>
  );
}

/** The issue that takes its place also takes the focus of the button that attached it. */
function Unlinked({ attach }: Pick<SessionDetailsRailProps, "attach">) {
  const element = useRef<HTMLDivElement>(null);
  useLostFocus(element, ({ parentElement }) => {
    queueMicrotask(() => parentElement?.querySelector("a")?.focus());
  });
  return (
    <div ref={element} className={styles.linked}>
      <p className={styles.unlinked}>
        <TriangleAlert size={14} aria-hidden />
        Not attached to an issue
      </p>
      {attach}
    </div>
  );
}

function Facts(props: SessionDetailsRailProps) {
  const { harness, startedAt, startedFrom, kind, filing } = props;
  const repository = repositoryIdentity(props.repository);
  return (
    <dl className={styles.facts}>
      <dt>Harness</dt>
      <dd>{harness}</dd>
      {repository && (
        <>
          <dt>Repository</dt>
          <dd title={repository.fullName}>{repository.name}</dd>
        </>
      )}
      {startedAt && (
        <>
          <dt>Started</dt>
          <dd>
            <RelativeTime iso={startedAt} />
          </dd>
        </>
      )}
      {startedFrom && (
        <>
          <dt>From</dt>
          <dd>
            <UiLink href={startedFrom.href} title={startedFrom.title} className={styles.from}>
              <AgentGlyph agent="wendrel" />
              Wendrel conversation
            </UiLink>
          </dd>
        </>
      )}
      {kind && (
        <>
          <dt>Kind</dt>
          <dd>{kind === "native" ? "Run by Quillmere" : "Captured"}</dd>
        </>
      )}
      {filing}
    </dl>
  );
}
