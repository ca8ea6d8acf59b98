import type { DocView } from "./doc-engine.ts";
import styles from "./save-status.module.css";

/** Tells whether what the person wrote is saved. */
export function SaveStatus(props: Pick<DocView, "state" | "save" | "isConfirmed" | "version">) {
  return (
    <output className={styles.status} data-tone={props.save === "failed" ? "fail" : undefined}>
      {saveWords(props)}
    </output>
  );
}

export function saveWords({
  state,
  save,
  isConfirmed,
  version,
}: Pick<DocView, "state" | "save" | "isConfirmed" | "version">): string {
  if (state === "offline") return "Not saved. Reconnecting";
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
