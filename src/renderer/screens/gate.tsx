/*
 * Draws the gate for a shell state. gateView chooses the words and buttons, useGateAsks holds one
 * function for each ask, and a click joins the two through the button's ask. Gate keeps no state
 * of its own and ignores what an ask resolves to, so the picture changes when a new state is
 * passed in.
 */
import { PrimaryButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { InlineCode } from "@quillmere/ui/controls/inline-code.tsx";
import { PlaceIcon } from "@quillmere/ui/marks/place-icon.tsx";
import { Centered } from "@quillmere/ui/screen/page-header.tsx";
import { LogIn } from "lucide-react";
import type { ShellState } from "../../shared/shell-state.ts";
import { quietly } from "../lib/quietly.ts";
import { useGateAsks } from "./gate-asks.ts";
import { type GateButton, gateView, type Words } from "./gate-model.ts";
import styles from "./screens.module.css";

/** Stands in the main panel while the workspace is out of reach, and goes with the next good state. */
export function Gate({ state }: { state: ShellState }) {
  const asks = useGateAsks();
  const { testId, title, line, alert, buttons } = gateView(state);
  return (
    <Centered testId={testId}>
      {testId === "gate-local" && <PlaceIcon kind="machine" className={styles.icon} />}
      <h1 className={styles.title}>{title}</h1>
      <p className={styles.line}>
        <SentenceParts words={line} />
      </p>
      {alert && (
        <p role="alert" className={styles.alert}>
          {alert}
        </p>
      )}
      {buttons.length > 0 && (
        <div className={styles.buttons}>
          {buttons.map((button) => (
            <WayOut key={button.ask} button={button} onClick={() => quietly(asks[button.ask]())} />
          ))}
        </div>
      )}
    </Centered>
  );
}

function WayOut({ button, onClick }: { button: GateButton; onClick: () => void }) {
  // The capital letter matters: JSX would take a lower-case name for an HTML tag.
  const Button = button.isMain ? PrimaryButton : SecondaryButton;
  return (
    <Button testId={button.testId} onClick={onClick}>
      {button.ask === "sign-in" && <LogIn size={14} />}
      {button.label}
    </Button>
  );
}

function SentenceParts({ words }: { words: Words }) {
  // Plain strings need no key, while the other parts are keyed by their own text. Two code parts
  // or two strong parts in one sentence should therefore differ.
  return words.map((part) => {
    if (typeof part === "string") return part;
    // With strings ruled out, the property name tells the two object shapes apart, and what is
    // left must be strong.
    if ("code" in part) return <InlineCode key={part.code}>{part.code}</InlineCode>;
    return <strong key={part.strong}>{part.strong}</strong>;
  });
}
