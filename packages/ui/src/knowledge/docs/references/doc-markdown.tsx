import type { RefIssue, RefSession } from "@quillmere/schema/procedures/docs.ts";
import type { ReactNode } from "react";
import { StatusIcon } from "../../../controls/status-icon.tsx";
import { timeAgo, useNow } from "../../../format/time.tsx";
import { trackerName } from "../../../issues/tracker-name.ts";
import { issueHref, sessionHref } from "../../../links/hrefs.ts";
import { UiLink } from "../../../links/link.tsx";
import { DOC_HEADINGS } from "../../../markdown/elements.tsx";
import { GFM, Markdown } from "../../../markdown/markdown.tsx";
import { AgentGlyph } from "../../../marks/agent.tsx";
import { agentIdentity } from "../../../marks/agents.ts";
import { IssueChip, MissingChip, SessionChip } from "../../../marks/object-chips.tsx";
import { RunDot } from "../../../marks/run-dot.tsx";
import styles from "./doc-markdown.module.css";
import { docSections } from "./doc-sections.ts";
import { useDocRefsState } from "./lookups.ts";
import { docRefsTreePlugin } from "./refs-plugin.ts";
import { isSessionLive, NOT_SHARED, unknownSession } from "./session-words.ts";

const PLUGINS = [...GFM, docRefsTreePlugin];
const COMPONENTS = { ...DOC_HEADINGS, "doc-ref": RefChip, "doc-embed": RefCard };

/** A doc's text to read, with the issues and sessions that it names as they are now. */
export function DocMarkdown({ text }: { text: string }) {
  const sections = docSections(text);
  return (
    <div className={styles.doc}>
      {sections.map((section, index) => (
        // A change in a long doc parses its own section alone.
        <Markdown key={index} text={section} plugins={PLUGINS} components={COMPONENTS} />
      ))}
    </div>
  );
}

interface RefProps {
  "data-kind"?: "issue" | "session";
  "data-name"?: string;
  /** The name as it is written. */
  children?: ReactNode;
}

function RefChip({ "data-kind": kind, "data-name": name = "", children }: RefProps) {
  const { issues, sessions, looked } = useDocRefsState();
  const now = useNow();
  if (kind !== "session") {
    const issue = issues.get(name);
    if (!issue) return children;
    const { ref, title, status, statusCategory } = issue;
    const look = { issueRef: ref, title, status, category: statusCategory };
    return <IssueChip href={issueHref(issue)} {...look} />;
  }
  const session = sessions.get(name);
  if (!session) return <MissingChip title={NOT_SHARED}>{unknownSession(name, looked)}</MissingChip>;
  const { title, agent } = session;
  return (
    <SessionChip
      {...{ title, agent }}
      href={sessionHref(session)}
      live={isSessionLive(session, now)}
    />
  );
}

/** A name that is a paragraph of its own. */
function RefCard({ "data-kind": kind, "data-name": name = "", children }: RefProps) {
  const { issues, sessions, looked } = useDocRefsState();
  const issue = issues.get(name);
  if (kind !== "session") return issue ? <IssueCard issue={issue} /> : <p>{children}</p>;
  const session = sessions.get(name);
  if (session) return <SessionCard session={session} />;
  const isMissing = unknownSession(name, looked) !== "Session";
  return <p className={styles.missing}>{isMissing ? NOT_SHARED : "Session"}</p>;
}

function IssueCard({ issue }: { issue: RefIssue }) {
  const { ref, title, status, statusCategory, assignee, provider } = issue;
  const details = [status, assignee ?? "Unassigned"];
  if (provider) details.push(`Synced from ${trackerName(provider)}`);
  return (
    <UiLink href={issueHref(issue)} className={styles.card}>
      <StatusIcon category={statusCategory} label={status} />
      <span className={styles.title}>
        <code>{ref}</code>
        {title}
      </span>
      <span className={styles.detail}>{details.join(" · ")}</span>
    </UiLink>
  );
}

function SessionCard({ session }: { session: RefSession }) {
  const now = useNow();
  const { title, agent, endedAt, lastEventAt } = session;
  const isLive = isSessionLive(session, now);
  const last = lastEventAt && `Last active ${timeAgo(lastEventAt, now)}`;
  const state = isLive ? "Live now" : endedAt ? `Ended ${timeAgo(endedAt, now)}` : last;
  return (
    <UiLink href={sessionHref(session)} className={styles.card}>
      <AgentGlyph agent={agent} />
      <span className={styles.title}>{title}</span>
      <span className={styles.detail}>
        {isLive && <RunDot tone="run" label="Live" />}
        {[agentIdentity(agent).name, state].filter(Boolean).join(" · ")}
      </span>
    </UiLink>
  );
}
