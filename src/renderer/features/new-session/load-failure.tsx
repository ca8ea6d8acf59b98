import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import styles from "./load-failure.module.css";

export interface LoadFailureProps {
  sentence: string;
  onRetry: () => void;
}

export function LoadFailure({ sentence, onRetry }: LoadFailureProps) {
  return (
    <div role="alert" className={styles.failure}>
      <p>{sentence}</p>
      <SecondaryButton onClick={onRetry}>Try again</SecondaryButton>
    </div>
  );
}
