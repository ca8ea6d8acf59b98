import { stripMarkdown } from "@quillmere/schema/plain-text.ts";
import { AtSign } from "lucide-react";
import type { AskEntry } from "../sessions/needs-you.ts";
import styles from "./ask-row.module.css";
import { HomeRow } from "./home-row.tsx";
import type { Place } from "./places.ts";

export interface AskRowProps {
  place: Place;
  ask: AskEntry;
  now: number;
  onOpen: (ask: AskEntry) => void;
}

/** Something that a person asks of the reader. */
export function AskRow({ place, ask, now, onOpen }: AskRowProps) {
  const { who, on, text, at, target } = ask;
  return (
    <HomeRow
      place={place}
      icon={<AtSign size={14} className={styles.at} />}
      title={on ? `${who} in ${on}` : who}
      detail={text && stripMarkdown(text)}
      at={at}
      now={now}
      onOpen={target && (() => onOpen(ask))}
    />
  );
}
