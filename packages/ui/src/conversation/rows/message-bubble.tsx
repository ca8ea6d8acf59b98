import type { ReactNode } from "react";
import styles from "./message-bubble.module.css";

export interface MessageBubbleProps {
  /** Who hears it; "terminal" was typed there. */
  to: "agent" | "room" | "terminal";
  /** Who says it; left out where only one person speaks. */
  sender?: string;
  /** Small words behind the sender: "to the room", "re-run". */
  note?: ReactNode;
  time?: ReactNode;
  /** What became of it, under the text. */
  foot?: ReactNode;
  children: ReactNode;
}

/** What a person says in a thread, at its right side. */
export function MessageBubble({ to, sender, note, time, foot, children }: MessageBubbleProps) {
  return (
    <div className={styles.bubble} data-to={to}>
      {sender && (
        <header className={styles.head}>
          <strong>{sender}</strong>
          {note && <span>{note}</span>}
          {time}
        </header>
      )}
      {children}
      {foot && <footer className={styles.foot}>{foot}</footer>}
    </div>
  );
}
