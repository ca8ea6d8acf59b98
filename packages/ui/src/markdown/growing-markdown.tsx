import styles from "./markdown.module.css";
import { Markdown } from "./markdown.tsx";
import { settledEnd } from "./settled-end.ts";

/** A text that is being written: only its last paragraph is parsed with each word. */
export function GrowingMarkdown({ text, className = "" }: { text: string; className?: string }) {
  const end = settledEnd(text);
  return (
    <div className={`${styles.growing} ${className}`}>
      {end > 0 && <Markdown text={text.slice(0, end)} />}
      <Markdown text={text.slice(end)} />
    </div>
  );
}
