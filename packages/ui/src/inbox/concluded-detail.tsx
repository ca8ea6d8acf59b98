import type { InboxRow } from "@quillmere/schema/inbox.ts";
import { GitCommitHorizontal } from "lucide-react";
import { issueHref } from "../links/hrefs.ts";
import { UiLink } from "../links/link.tsx";
import { PrincipalAvatar } from "../marks/principal-avatar.tsx";
import styles from "./concluded-detail.module.css";

/** What a session settled, and what it left open. */
export function ConcludedDetail({ row }: { row: InboxRow }) {
  const {
    issue,
    contributors = [],
    commits,
    decisions = [],
    openQuestions = [],
  } = row.detail ?? {};
  return (
    <>
      <dl className={styles.facts}>
        <dt>Issue</dt>
        <dd>
          {issue ? (
            <UiLink href={issueHref(issue)}>
              {issue.ref} {issue.title}
            </UiLink>
          ) : (
            "Not tied to an issue"
          )}
        </dd>
        <dt>Contributors</dt>
        <dd className={styles.people}>
          {contributors.length === 0 && "Nobody recorded"}
          {contributors.map(({ principalId, kind, name }) => (
            <span key={principalId} className={styles.person}>
              <PrincipalAvatar kind={kind} name={name} principalId={principalId} />
              {name ?? "Unknown"}
            </span>
          ))}
        </dd>
        {typeof commits === "number" && (
          <>
            <dt>Commits</dt>
            <dd className={styles.person}>
              <GitCommitHorizontal size={14} />
              {commits}
            </dd>
          </>
        )}
      </dl>
      <section className={styles.claims}>
        <h3>Decisions</h3>
        {decisions.length === 0 ? (
          <p>It recorded no decisions.</p>
        ) : (
          <ul>
            {decisions.map(({ statement, citationEventId }) => (
              <li key={`${citationEventId} ${statement}`}>{statement}</li>
            ))}
          </ul>
        )}
      </section>
      {openQuestions.length > 0 && (
        <section className={styles.claims} aria-label="Open questions">
          <h3>Left open</h3>
          <ul>
            {openQuestions.map((question) => (
              <li key={question}>{question}</li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}
