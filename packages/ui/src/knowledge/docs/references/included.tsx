import { docRefs, sessionRefText } from "@quillmere/doc-text/doc-refs.ts";
import type { RefIssue, RefSession } from "@quillmere/schema/procedures/docs.ts";
import { Plus, X } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { QuietButton } from "../../../controls/button.tsx";
import { IconButton } from "../../../controls/icon-button.tsx";
import { StatusIcon } from "../../../controls/status-icon.tsx";
import { useNow } from "../../../format/time.tsx";
import { issueHref, sessionHref } from "../../../links/hrefs.ts";
import { UiLink } from "../../../links/link.tsx";
import { AgentGlyph } from "../../../marks/agent.tsx";
import { RunDot } from "../../../marks/run-dot.tsx";
import { RefFinder } from "./finder.tsx";
import styles from "./included.module.css";
import { type DocNames, notLooked, useDocRefsState, withLinked } from "./lookups.ts";
import type { LinkTarget } from "./ref-search.ts";
import { isSessionLive, NOT_SHARED } from "./session-words.ts";

/** The height of a row, and of a heading with what is above it. */
const LINE_PX = 28;

export interface DocIncludedProps {
  text: string;
  /** What is linked to the doc, whether or not the text names it. */
  linked: DocNames;
  isReadOnly: boolean;
  /** Links a target or takes it off; answers why that was refused. */
  onLink: (target: LinkTarget, linked: boolean) => Promise<string | undefined>;
}

/** The issues and sessions that a doc names or links, in its details. */
export function DocIncluded({ text, linked, isReadOnly, onLink }: DocIncludedProps) {
  const known = useDocRefsState();
  const { issues, sessions, looked } = known;
  const [isAdding, setAdding] = useState(false);
  const [error, setError] = useState<string>();
  const named = useMemo(() => docRefs(text), [text]);
  const all = withLinked(named, linked);
  const shownIssues = all.issues.flatMap((ref) => issues.get(ref) ?? []);
  const shownSessions = all.sessions.filter(
    (id) => sessions.has(id) || looked.has(sessionRefText(id)),
  );
  const toCome = notLooked(all, known);
  const isEmpty = [shownIssues, shownSessions, toCome.issues, toCome.sessions].every(
    ({ length }) => length === 0,
  );

  const link = async (target: LinkTarget, isLinked: boolean) => {
    const refusal = await onLink(target, isLinked);
    setError(refusal);
    return !refusal;
  };
  const linkedSessions = linked.sessions.map((id) => id.toLowerCase());
  const rowOf = (isNamed: boolean, isLinked: boolean, what: string, target: LinkTarget) => ({
    why: isNamed ? "Named in the doc." : "Linked as a reference.",
    unlink: isLinked && !isReadOnly && (
      <IconButton
        size="small"
        className={styles.unlink}
        label={`Remove the link to ${what}`}
        title={isNamed ? "Remove the link (the doc still names it)" : "Remove the link"}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => void link(target, false)}
      >
        <X size={13} />
      </IconButton>
    ),
  });
  return (
    <section
      className={styles.part}
      aria-label="Included in this doc"
      onBlur={({ currentTarget, relatedTarget }) => {
        if (relatedTarget && !currentTarget.contains(relatedTarget)) setAdding(false);
      }}
    >
      <header>
        <h2>Included</h2>
        {!isReadOnly && !isAdding && (
          <QuietButton
            size="small"
            onClick={() => {
              setAdding(true);
              setError(undefined);
            }}
          >
            <Plus size={13} />
            Add
          </QuietButton>
        )}
      </header>
      {isAdding && (
        <RefFinder
          excluded={new Set([...all.issues, ...all.sessions.map(sessionRefText)])}
          onPick={async (target) => {
            if (await link(target, true)) setAdding(false);
          }}
          onCancel={() => setAdding(false)}
        />
      )}
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
      {isEmpty && !isAdding && (
        <p className={styles.none}>
          No issues or sessions yet.
          {!isReadOnly && " Type @ in the doc to include one, or add one here as a reference."}
        </p>
      )}
      {looked.size === 0 && <div style={{ height: LINE_PX * linesOf(toCome) }} />}
      {shownIssues.length > 0 && <h3>Issues {shownIssues.length}</h3>}
      {shownIssues.map((issue) => {
        const { ref } = issue;
        const isLinked = linked.issues.includes(ref);
        const row = rowOf(named.issues.includes(ref), isLinked, ref, { ref });
        return <IssueRow key={ref} issue={issue} {...row} />;
      })}
      {shownSessions.length > 0 && <h3>Sessions {shownSessions.length}</h3>}
      {shownSessions.map((sessionId) => {
        const session = sessions.get(sessionId);
        const isLinked = linkedSessions.includes(sessionId);
        const what = session?.title ?? "this session";
        const row = rowOf(named.sessions.includes(sessionId), isLinked, what, { sessionId });
        return <IncludedSession key={sessionId} session={session} {...row} />;
      })}
    </section>
  );
}

/** How many rows and headings names will take when all of them stand for something. */
const linesOf = ({ issues, sessions }: DocNames): number =>
  [issues, sessions].reduce((lines, { length }) => lines + (length > 0 ? length + 1 : 0), 0);

interface RowProps {
  why: string;
  unlink: ReactNode;
}

function IssueRow({ issue, why, unlink }: RowProps & { issue: RefIssue }) {
  const { ref, title, status, statusCategory, assignee } = issue;
  const state = [status, assignee].filter(Boolean).join(", ");
  return (
    <div className={styles.row}>
      <UiLink href={issueHref(issue)} title={`${ref}: ${title} (${state}). ${why}`}>
        <StatusIcon category={statusCategory} label={status} />
        <code>{ref}</code>
        <span>{title}</span>
      </UiLink>
      {unlink}
    </div>
  );
}

function IncludedSession({ session, why, unlink }: RowProps & { session: RefSession | undefined }) {
  const now = useNow();
  return (
    <div className={styles.row}>
      {session ? (
        <UiLink href={sessionHref(session)} title={`${session.title}. ${why}`}>
          <AgentGlyph agent={session.agent} />
          <span>{session.title}</span>
          {isSessionLive(session, now) && <RunDot tone="run" label="Live" />}
        </UiLink>
      ) : (
        <p title={NOT_SHARED}>Session not available</p>
      )}
      {unlink}
    </div>
  );
}
