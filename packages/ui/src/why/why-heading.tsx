import type { WhyAnswer } from "@quillmere/schema/why.ts";
import { plural } from "@quillmere/schema/words.ts";
import { FileCode, GitCommitHorizontal, GitPullRequest } from "lucide-react";
import { Code } from "../diff/code.tsx";
import { shortSha } from "../format/text.ts";
import { timeAgo } from "../format/time.tsx";
import styles from "./commit-sessions.module.css";

/** What was asked about, and who wrote it last. */
export function Heading({ answer, now }: { answer: WhyAnswer; now: number }) {
  const { target, commits, prTitle, lineText } = answer;
  const [first] = commits;
  const when = first?.committedAt ? `, ${timeAgo(first.committedAt, now)}` : "";
  switch (target.kind) {
    case "pr":
      return (
        <header>
          <h1>
            <GitPullRequest size={16} />
            Pull request #{target.number}
            {prTitle && ` ${prTitle}`}
          </h1>
          <p className={styles.quiet}>{plural(commits.length, "commit")}</p>
        </header>
      );
    case "line":
      return (
        <header>
          <h1>
            <FileCode size={16} />
            <code>
              {target.file}:{target.line}
            </code>
          </h1>
          {first && (
            <p className={styles.quiet}>
              Last written by {first.authorName} in <code>{shortSha(first.sha)}</code>{" "}
              {first.subject}
              {when}
            </p>
          )}
          {lineText !== null && (
            <pre>
              <Code path={target.file} line={{ kind: "context", text: lineText.trim() }} />
            </pre>
          )}
        </header>
      );
    case "commit":
      return (
        <header>
          <h1>
            <GitCommitHorizontal size={16} />
            <code>{shortSha(first?.sha ?? target.rev)}</code>
            {first?.subject && ` ${first.subject}`}
          </h1>
          {first && (
            <p className={styles.quiet}>
              By {first.authorName}
              {when}
            </p>
          )}
        </header>
      );
  }
}
