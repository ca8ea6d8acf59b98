import { useRef } from "react";
import { useCaretAtEnd } from "../composer/use-caret-at-end.ts";
import styles from "./new-session.module.css";

export interface ComposerSkeletonProps {
  prompt: string;
  onTyped: (prompt: string) => void;
}

/**
 * The prompt and its choosers while the places are read. A quick answer never shows it, and who types
 * at once goes on in the composer.
 */
export function ComposerSkeleton({ prompt, onTyped }: ComposerSkeletonProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  useCaretAtEnd(box);
  return (
    <div className={styles.skeleton} aria-busy="true">
      <textarea
        ref={box}
        // biome-ignore lint/a11y/noAutofocus: the person has just asked for it
        autoFocus
        aria-label="Prompt"
        value={prompt}
        onChange={(event) => onTyped(event.target.value)}
      />
      <i />
      <i />
      <i />
      <i />
    </div>
  );
}
