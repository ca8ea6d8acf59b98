import { useState } from "react";
import { QuietButton } from "../../controls/button.tsx";
import styles from "./ask-card.module.css";
import { foldedDetail } from "./folded-detail.ts";

/** What an agent wants to do. Of a long text the beginning and the end show at first. */
export function AskDetail({ text }: { text: string }) {
  const [isWhole, setWhole] = useState(false);
  const { start, hidden, end } = foldedDetail(text);
  if (isWhole || hidden === 0) return <p className={styles.detail}>{text}</p>;
  return (
    <div className={styles.folded}>
      <p className={styles.detail}>{start}</p>
      <QuietButton size="small" onClick={() => setWhole(true)}>
        Show {hidden.toLocaleString("en")} more characters
      </QuietButton>
      <p className={styles.detail}>{end}</p>
    </div>
  );
}
