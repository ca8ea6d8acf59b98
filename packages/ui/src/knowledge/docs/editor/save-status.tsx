import type { DocView } from "./doc-view.ts";
import styles from "./save-status.module.css";

type Saving = Pick<DocView, "state" | "isLate" | "save" | "isConfirmed" | "version">;

/** Tells whether what the person wrote is saved. */
export function SaveStatus(props: Saving) {
  return (
    <output className={styles.status} data-tone={props.save === "failed" ? "fail" : undefined}>
      {saveWords(props)}
    </output>
  );
}

export function saveWords({ state, isLate, save, isConfirmed, version }: Saving): string {
  if (state === "offline" || isLate) return "Not saved. Reconnecting";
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
