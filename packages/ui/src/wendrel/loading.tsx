import { ScreenFailure } from "../screen/screen-states.tsx";
import styles from "./surface.module.css";
import { WendrelHeader, type WendrelHeaderProps } from "./surface.tsx";

export interface WendrelLoadingProps extends WendrelHeaderProps {
  /** Why the assistant did not load. */
  error?: string;
  /** What is written before the box for questions stands there. */
  onTyped: (question: string) => void;
  onRetry: () => void;
}

/** The screen until it is known what the assistant can do here. */
export function WendrelLoading({ error, onTyped, onRetry, ...header }: WendrelLoadingProps) {
  return (
    <div className={styles.surface} aria-busy={!error}>
      <WendrelHeader {...header} />
      <textarea
        // biome-ignore lint/a11y/noAutofocus: the person has just asked for it
        autoFocus
        aria-label="Question"
        className={styles.early}
        onChange={(event) => onTyped(event.target.value)}
      />
      {error && (
        <div className={styles.failed}>
          <ScreenFailure what={error} onRetry={onRetry} />
        </div>
      )}
    </div>
  );
}
