import type { DocView } from "./doc-view.ts";
import styles from "./save-status.module.css";

interface Saving extends Pick<DocView, "state" | "isLate" | "save" | "isConfirmed" | "version"> {
  /** What it says while nothing can be saved. */
  offlineText?: string;
}

/** Tells whether what the person wrote is saved. */
export function SaveStatus(props: Saving) {
  return (
    <output className={styles.status} data-tone={props.save === "failed" ? "fail" : undefined}>
      {saveWords(props)}
    </output>
  );
}

export function saveWords({
  state,
  isLate,
  save,
  isConfirmed,
  version,
  offlineText = "Offline. Your edits are kept and sync when you are back.",
}: Saving): string {
  if (state === "offline" || isLate) return offlineText;
  switch (save) {
    case "saving":
      return "Saving…";
    case "unsaved":
      return "Edited";
    case "failed":
      return "Not saved";
    case "saved":
      return `${isConfirmed ? "All changes saved" : "Saved"}, version ${version}`;
  }
}
