import type { WhyAnswer } from "@quillmere/schema/why.ts";
import { GitBranch } from "lucide-react";
import { useNow } from "../format/time.tsx";
import styles from "./commit-sessions.module.css";
import { Heading } from "./why-heading.tsx";
import { type WhyAction, type WhySessionActions, WhySessionRow } from "./why-session-row.tsx";
import { hookNote, repositoryName, sessionCount, teammatesNote } from "./why-words.ts";

export interface CommitSessionsProps extends WhySessionActions {
  status: "loading" | "error" | "ready";
  /** The target as asked. */
  input: string;
  answer?: WhyAnswer;
  /** Why there is none. */
  error?: string;
  /** What runs now. */
  busy?: { row: number; action: WhyAction };
  /** Why the last action failed. */
  actionError?: { row: number; sentence: string };
}

/** The sessions behind a commit, a line or a pull request, and the ways into each. */
export function CommitSessions({ status, input, answer, error, ...rows }: CommitSessionsProps) {
  if (status === "loading") {
    return <h1 className={styles.line}>Finding the sessions behind {input}</h1>;
  }
  if (status === "error" || !answer) {
    return (
      <div role="alert" className={styles.line}>
        <h1>{error || "Could not read that."}</h1>
      </div>
    );
  }
  return <Answer answer={answer} {...rows} />;
}

type AnswerProps = Omit<CommitSessionsProps, "status" | "input" | "error" | "answer"> & {
  answer: WhyAnswer;
};

function Answer({ answer, busy, actionError, ...actions }: AnswerProps) {
  const now = useNow();
  const { repo, sessions } = answer;
  const noHook = hookNote(answer);
  const teammates = teammatesNote(answer);
  return (
    <div className={styles.page}>
      <div className={styles.column}>
        <Heading answer={answer} now={now} />
        {repo && (
          <p className={`${styles.quiet} ${styles.repository}`}>
            <GitBranch size={13} />
            <code>{repositoryName(repo)}</code>
          </p>
        )}
        {noHook && <p className={`${styles.quiet} ${styles.note}`}>{noHook}</p>}
        <section>
          <h2>{sessionCount(answer)}</h2>
          {sessions.length === 0 ? (
            <p className={styles.quiet}>No saved session is behind it.</p>
          ) : (
            <ul>
              {sessions.map((session, index) => {
                const row = index + 1;
                return (
                  <WhySessionRow
                    key={row}
                    answer={answer}
                    session={session}
                    row={row}
                    now={now}
                    running={busy?.row === row ? busy.action : undefined}
                    error={actionError?.row === row ? actionError.sentence : undefined}
                    {...actions}
                  />
                );
              })}
            </ul>
          )}
        </section>
        {teammates && <p className={styles.quiet}>{teammates}</p>}
      </div>
    </div>
  );
}
