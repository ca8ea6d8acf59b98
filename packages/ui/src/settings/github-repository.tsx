import type { GitHubRepositoryMark } from "@quillmere/schema/events/github-connections.ts";
import type { GitHubRepositoryRow } from "@quillmere/schema/procedures/github.ts";
import { DangerButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { Badge } from "../controls/pill.tsx";
import { useFormInPlace } from "../keyboard/use-opener.ts";
import styles from "./github-repository.module.css";
import { DEFAULT_MEANS, DEMO_MEANS } from "./github-words.ts";
import { Note } from "./note.tsx";
import { RepositoryName } from "./repository-name.tsx";
import type { SettingsResult } from "./settings-result.ts";
import { useWrite } from "./use-write.ts";

/** The section is read again after each of these. */
export interface GitHubWrites {
  onMark: (fullName: string, mark: GitHubRepositoryMark) => Promise<SettingsResult>;
  onRemove: (fullName: string) => Promise<SettingsResult>;
  onRestore: (fullName: string) => Promise<SettingsResult>;
}

export interface GitHubRepositoryProps extends GitHubWrites {
  row: GitHubRepositoryRow;
  now: number;
  canMarkDemo: boolean;
}

/** A repository that is connected or was, with what a member can do about it. */
export function GitHubRepository(props: GitHubRepositoryProps) {
  const { row, now, canMarkDemo, onMark, onRemove, onRestore } = props;
  const { fullName, connected, isDefault, sample, removedByGitHub } = row;
  const question = useFormInPlace();
  const { isBusy, error, run } = useWrite();
  const remove = async () => {
    const result = await run(() => onRemove(fullName));
    if (result.ok) question.close();
  };
  return (
    <li className={styles.repository}>
      <RepositoryName row={row} now={now}>
        {isDefault && <Badge>Default</Badge>}
        {sample && (
          <span title={DEMO_MEANS}>
            <Badge>Demo repository</Badge>
          </span>
        )}
      </RepositoryName>
      {connected && !question.isOpen && (
        <>
          <QuietButton
            size="small"
            title={DEFAULT_MEANS}
            disabled={isBusy}
            onClick={() => void run(() => onMark(fullName, isDefault ? "none" : "default"))}
          >
            {isDefault ? "Not default" : "Make default"}
          </QuietButton>
          {(canMarkDemo || sample) && (
            <QuietButton
              size="small"
              title={DEMO_MEANS}
              disabled={isBusy}
              onClick={() => void run(() => onMark(fullName, sample ? "none" : "sample"))}
            >
              {sample ? "Not a demo repository" : "Mark as a demo repository"}
            </QuietButton>
          )}
          <QuietButton ref={question.opener} size="small" onClick={question.open}>
            Remove
          </QuietButton>
        </>
      )}
      {!connected && !removedByGitHub && (
        <SecondaryButton
          size="small"
          disabled={isBusy}
          onClick={() => void run(() => onRestore(fullName))}
        >
          Put back
        </SecondaryButton>
      )}
      {question.isOpen && (
        <div className={styles.question}>
          <p>
            Remove {fullName}? New sessions on it are refused right away. A session already working
            on it can keep its current access for up to an hour, until its last GitHub credential
            expires. To cut access at once, also remove it from the Quillmere app on GitHub.
          </p>
          <DangerButton size="small" disabled={isBusy} onClick={() => void remove()}>
            Remove
          </DangerButton>
          <SecondaryButton autoFocus size="small" onClick={question.close}>
            Cancel
          </SecondaryButton>
        </div>
      )}
      {error && (
        <div className={styles.question}>
          <Note tone="fail">{error}</Note>
        </div>
      )}
    </li>
  );
}
