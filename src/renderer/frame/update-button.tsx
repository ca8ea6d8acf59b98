import { SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { ArrowDownToLine } from "lucide-react";
import { quietly } from "../lib/quietly.ts";
import { useBridge } from "../shell/shell-context.ts";
import styles from "./title-bar.module.css";
import { updateButtonView, useUpdateStatus } from "./update-status.ts";

/** The app is rarely quit, and an update installs only when it restarts: so it shows in the title bar. */
export function UpdateButton() {
  const { updates, version } = useBridge();
  const view = updateButtonView(useUpdateStatus(), version);
  if (!view) return null;
  return (
    <SecondaryButton
      className={styles.update}
      title={view.title}
      testId="title-bar-update"
      onClick={() => quietly(updates.install())}
    >
      <ArrowDownToLine size={14} />
      <span>{view.label}</span>
    </SecondaryButton>
  );
}
