import { useEffect, useEffectEvent, useState } from "react";
import { draftKeys, readDraft } from "./drafts.ts";
import { placeOf, useOwnDrafts } from "./drafts-owner.ts";
import styles from "./left-words.module.css";

export interface LeftWordsProps {
  /** What was written about, as the keys of its drafts name it. */
  id: string;
  now?: () => number;
}

/** What was half written on the page of something that is gone: only here can it still be copied. */
export function LeftWords({ id, now = Date.now }: LeftWordsProps) {
  const own = useOwnDrafts();
  const read = () =>
    draftKeys("")
      .filter((key) => isAbout(key, id) && own(placeOf(key)) === key)
      .map((key) => readDraft(key, now()));
  return <LeftTexts key={id} read={read} />;
}

/** The same, for words that are kept in another form. */
export function LeftTexts({ read }: { read: () => readonly string[] }) {
  const [texts, setTexts] = useState<string[]>([]);
  const readNow = useEffectEvent(read);
  // Not sooner: the fields write down their last words as they go.
  useEffect(() => setTexts(readNow().filter((text) => text !== "")), []);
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
