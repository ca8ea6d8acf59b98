import type { IssueCommit } from "@quillmere/schema/procedures/issues.ts";
import { UiLink } from "../links/link.tsx";
import { githubCommitUrl } from "../session/github-commit.ts";
import styles from "./provenance.module.css";

/** A commit that came of the issue. It leads to its page, where one is known. */
export function IssueCommitRow({ commit }: { commit: IssueCommit }) {
  const { sha, message, remoteUrl, repo } = commit;
  const href = githubCommitUrl(sha ?? undefined, remoteUrl, repo);
  const words = (
    <>
      <code>{sha?.slice(0, 7) || "unknown"}</code>
      <span>{message || "(no message)"}</span>
    </>
  );
  return href ? (
    <UiLink href={href} className={styles.commit} title={message ?? undefined}>
      {words}
    </UiLink>
  ) : (
    <div className={styles.commit} title={message ?? undefined}>
      {words}
    </div>
  );
}
