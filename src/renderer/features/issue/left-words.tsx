import { draftKeys, readDraft } from "@quillmere/ui/composer/drafts.ts";
import { useEffect, useState } from "react";
import styles from "./left-words.module.css";

/** What was half written on the page of an issue that is gone: only here can it still be copied. */
export function LeftWords({ entityId, now = Date.now }: { entityId: string; now?: () => number }) {
  const [texts, setTexts] = useState<string[]>([]);
  // Not sooner: the fields write down their last words as they go.
  useEffect(() => {
    const keys = draftKeys("issue-").filter((key) => key.endsWith(`:${entityId}`));
    setTexts(keys.map((key) => readDraft(key, now())).filter((text) => text !== ""));
  }, [entityId, now]);
  if (texts.length === 0) return null;
  return (
    <section className={styles.left} aria-label="What you were writing">
      <h2>What you were writing</h2>
      {texts.map((text) => (
        <p key={text}>{text}</p>
      ))}
    </section>
  );
}
