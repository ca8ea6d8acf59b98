import type { WhyAnswer, WhySession } from "@quillmere/schema/why.ts";
import { plural } from "@quillmere/schema/words.ts";
import { shortSha } from "../format/text.ts";

const SHA = /^[0-9a-f]{7,40}$/i;

/** What the tab is called; before the answer has come it is read from the target as asked. */
export function whyTitle(asked: string, answer: WhyAnswer | undefined): string {
  if (!answer) return SHA.test(asked) ? `Commit ${shortSha(asked)}` : asked;
  const { target, commits } = answer;
  switch (target.kind) {
    case "pr":
      return `Pull request #${target.number}`;
    case "line":
      return `${target.file.split("/").at(-1)}:${target.line}`;
    case "commit":
      return `Commit ${shortSha(commits[0]?.sha ?? target.rev)}`;
  }
}

export function sessionCount({ sessions }: WhyAnswer): string {
  return sessions.length === 0 ? "Sessions" : plural(sessions.length, "session");
}

/** The owner and name of a repository, without its host. */
export function repositoryName(repo: string): string {
  const parts = repo.split("/");
  return parts.length > 2 ? parts.slice(-2).join("/") : repo;
}

/** Why commits have no session, where one has none. */
export function hookNote({ notes, commits }: WhyAnswer): string | undefined {
  const lacksSession = commits.some(({ sessions }) => sessions.length === 0);
  return (lacksSession && notes.noHook) || undefined;
}

export function teammatesNote({ teammatesNote: note, sessions }: WhyAnswer): string | undefined {
  return (sessions.some(({ state }) => state !== "yours") && note) || undefined;
}

/** The commit that a session stands behind, unless the page is about that one alone. */
export function commitOf({ atCommit }: WhySession, answer: WhyAnswer): string | undefined {
  const isAlone = answer.target.kind === "commit" && answer.commits.length <= 1;
  return isAlone ? undefined : shortSha(atCommit);
}
