import { useEffect, useState } from "react";
import { draftKeys, readDraft } from "./drafts.ts";
import styles from "./left-words.module.css";

export interface LeftWordsProps {
  /** What was written about, as the keys of its drafts name it. */
  id: string;
  now?: () => number;
}

/** What was half written on the page of something that is gone: only here can it still be copied. */
export function LeftWords({ id, now = Date.now }: LeftWordsProps) {
  const [texts, setTexts] = useState<string[]>([]);
  // Not sooner: the fields write down their last words as they go.
  useEffect(() => {
    const keys = draftKeys("").filter((key) => isAbout(key, id));
    setTexts(keys.map((key) => readDraft(key, now())).filter((text) => text !== ""));
  }, [id, now]);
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

/** "session:1f9c" has words. "files:session:1f9c" and the like have what the app notes beside them. */
const isAbout = (key: string, id: string) => key.slice(key.indexOf(":") + 1).startsWith(id);
