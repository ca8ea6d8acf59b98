import { PrimaryButton, QuietButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { useCopied } from "@quillmere/ui/controls/copy-button.tsx";
import { InlineCode } from "@quillmere/ui/controls/inline-code.tsx";
import { CloseButton } from "@quillmere/ui/dialogs/dialog.tsx";
import { Modal } from "@quillmere/ui/dialogs/modal.tsx";
import { PlaceIcon } from "@quillmere/ui/marks/place-icon.tsx";
import { LineLog } from "@quillmere/ui/screen/line-log.tsx";
import { Check, Copy } from "lucide-react";
import type { ShellState } from "../../shared/shell-state.ts";
import { useShell } from "../shell/shell-context.ts";
import styles from "./local-setup-dialog.module.css";
import { useLocalSetup } from "./use-local-setup.ts";

const LOCAL_SETUP_COMMAND = "quillmere enable --local";

/** Says what Local is and sets it up. The window then shows Local, which ends the dialog. */
export function LocalSetupDialog({ onClose }: { onClose: () => void }) {
  const state = useShell();
  const setup = useLocalSetup(onClose);
  const isRunning = setup.phase === "running";
  const isMoving = state.machine?.capture === "hosted";
  const closeUnlessRunning = isRunning ? () => {} : onClose;
  return (
    <Modal
      label="Set up Quillmere Local"
      width={560}
      testId="local-setup"
      onClose={closeUnlessRunning}
    >
      <div className={styles.dialog}>
        <header className={styles.head}>
          <PlaceIcon kind="machine" />
          <h2>Use Quillmere Local on this Mac</h2>
        </header>
        <div className={styles.body}>
          <Explanation cloud={cloudName(state)} />
          {(isRunning || setup.lines.length > 0) && (
            <div className={styles.log}>
              <LineLog lines={setup.lines} working={isRunning ? "Setting up" : undefined} />
            </div>
          )}
          {setup.phase === "failed" && (
            <p ref={scrollTo} role="alert" className={styles.error}>
              {setup.error}
            </p>
          )}
        </div>
        <footer className={styles.foot}>
          <CopyCommand />
          {!isRunning && <SecondaryButton onClick={onClose}>Not now</SecondaryButton>}
          <PrimaryButton
            autoFocus
            testId="set-up-local"
            disabled={isRunning}
            onClick={() => setup.run({ move: isMoving })}
          >
            {mainLabel(setup.phase, isMoving)}
          </PrimaryButton>
        </footer>
      </div>
      {!isRunning && <CloseButton onClose={onClose} />}
    </Modal>
  );
}

/** It comes below everything that the dialog explains. */
function scrollTo(error: Element | null): void {
  error?.scrollIntoView({ block: "nearest" });
}

function mainLabel(phase: "intro" | "running" | "failed", isMoving: boolean): string {
  if (phase === "running") return "Setting up Local";
  if (phase === "failed") return "Try again";
  return isMoving ? "Move this Mac to Local" : "Set up Local";
}

const cloudName = ({ backend, workspace }: ShellState): string =>
  (backend === "hosted" && workspace.name) || "your cloud workspace";

function Explanation({ cloud }: { cloud: string }) {
  return (
    <>
      <p>
        Local keeps your sessions and memory on this Mac. It needs no account, and your sessions and
        memory are never sent to Quillmere's servers. An anonymous daily usage count is, unless you
        turn telemetry off.
      </p>
      <h3>Setting it up</h3>
      <ul>
        <li>Creates this Mac's own Quillmere workspace, private to you.</li>
        <li>
          Installs the on-device search model, and starts Quillmere in the background when you log
          in.
        </li>
        <li>
          Records the agent sessions on this Mac (Claude Code, Codex and the rest) to Local instead
          of {cloud}.
        </li>
      </ul>
      <h3>Working with this app</h3>
      <p>
        Run your agents in your terminal or editor as you do now. Add each repository under
        Settings, This machine, so its sessions are recorded. They show up here with their memory
        and issues, and you can start new ones from New session on This Mac.
      </p>
      <h3>Going back</h3>
      <p>
        Choose Cloud in the title bar to see {cloud} again, and run{" "}
        <InlineCode>quillmere enable --hosted</InlineCode> to record new sessions there. Your Local
        store stays on this Mac.
      </p>
    </>
  );
}

function CopyCommand() {
  const { isCopied, copy } = useCopied();
  const Icon = isCopied ? Check : Copy;
  return (
    <QuietButton
      className={styles.command}
      title="Copy the command, to run it in a terminal instead"
      onClick={() => copy(LOCAL_SETUP_COMMAND)}
    >
      <Icon size={14} />
      {LOCAL_SETUP_COMMAND}
    </QuietButton>
  );
}
