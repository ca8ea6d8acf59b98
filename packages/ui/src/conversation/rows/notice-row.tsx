import type { NoticeItem } from "../fold/item.ts";
import styles from "./notice-row.module.css";
import { TimeStamp } from "./timeline-frame.tsx";

export interface NoticeRowProps {
  notice: NoticeItem;
  actorName?: string;
  machineName?: string;
}

/** A fact of a run, in one line. */
export function NoticeRow({ notice, actorName, machineName }: NoticeRowProps) {
  const text = noticeText(notice, machineName);
  return (
    <p className={styles.notice} data-tone={notice.tone}>
      <TimeStamp at={notice.at} />
      <span>{actorName ? `${actorName} ${text}` : text}</span>
    </p>
  );
}

/** With the name by which the person knows the machine. */
export function noticeText({ fact, text }: NoticeItem, machineName?: string): string {
  if (!machineName) return text;
  if (fact === "run_requested") return `Sent to ${machineName}`;
  if (fact !== "run_started") return text;
  return text.replace(/^Running on [^,]*/, () => `Running on ${machineName}`);
}
