import { Segmented } from "@quillmere/ui/controls/segmented.tsx";
import { useState } from "react";
import type { Backend } from "../../shared/shell-state.ts";
import { quietly } from "../lib/quietly.ts";
import { useBridge, useRoute, useShell } from "../shell/shell-context.ts";
import styles from "./backend-indicator.module.css";
import { LocalSetupDialog } from "./local-setup-dialog.tsx";
import { MoveBackPrompt } from "./move-back-prompt.tsx";
import { captureLine, pickView, type ViewToggle, viewToggle } from "./view-toggle.ts";

/** Switches the window between Local and Cloud, and says where this computer saves new sessions. */
export function BackendIndicator() {
  const state = useShell();
  const { shell } = useBridge();
  // First run has just asked where the sessions go.
  const isSetup = useRoute().kind === "setup";
  const [isSettingUp, setSettingUp] = useState(false);
  const toggle = viewToggle(state);
  const capture = captureLine(state);
  const pick = (side: Backend) => {
    const next = pickView(state, side);
    if (next === "set-up") setSettingUp(true);
    if (next === "switch") quietly(shell.switchBackend(side));
  };
  return (
    <>
      {isSettingUp && <LocalSetupDialog onClose={() => setSettingUp(false)} />}
      {state.machine?.askMoveBack && !isSetup && <MoveBackPrompt />}
      {capture && (
        <span className={styles.capture} title={capture.tooltip}>
          {capture.text}
        </span>
      )}
      <div title={toggle.tooltip}>
        <Segmented
          label="View"
          value={toggle.shown}
          onChange={pick}
          options={[segment("local", toggle), segment("hosted", toggle)]}
        />
      </div>
    </>
  );
}

function segment(side: Backend, { segments, shown, dot }: ViewToggle) {
  const { name, env, tooltip, disabled } = segments[side];
  return {
    value: side,
    title: tooltip,
    disabled,
    testId: `view-${side}`,
    label: (
      <span className={styles.segment}>
        {side === shown && <span className={styles.dot} data-tone={dot} />}
        {name}
        {env && <span className={styles.env}>{env}</span>}
      </span>
    ),
  };
}
