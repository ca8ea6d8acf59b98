import type { WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import { ArrowUpRight } from "lucide-react";
import { UiLink } from "../links/link.tsx";
import styles from "./work-chip.module.css";
import { isExternalWork, workHref } from "./work-link.ts";

/** Props of a link that leaves the app. */
export const OUTSIDE = { target: "_blank", rel: "noreferrer" } as const;

/** The issue that a session works on. */
export function WorkChip({ work }: { work: WorkLink }) {
  const isExternal = isExternalWork(work);
  return (
    <UiLink href={workHref(work)} className={styles.work} {...(isExternal && OUTSIDE)}>
      <code>{work.ref}</code>
      {work.title ? (
        <span>{work.title}</span>
      ) : (
        <span className={styles.untitled}>no title yet</span>
      )}
      {isExternal && <ArrowUpRight size={12} aria-hidden />}
    </UiLink>
  );
}

/** Issues that a session only spoke of. */
export function AlsoMentioned({ refs }: { refs: readonly string[] }) {
  if (refs.length === 0) return null;
  const more = refs.length > 3 ? ` and ${refs.length - 3} more` : "";
  return (
    <p className={styles.mentions}>
      also mentions {refs.slice(0, 3).join(", ")}
      {more}
    </p>
  );
}
