import { plural } from "@quillmere/schema/words.ts";
import { useMemo, useState } from "react";
import { PlainButton } from "../../controls/plain-button.tsx";
import styles from "./command-output.module.css";
import { printedText } from "./printed-text.ts";

/** The last lines tell how a command went. */
const SHOWN_LINES = 12;

export interface CommandOutputProps {
  command?: string;
  /** Nothing where no result was recorded: some agents keep none, and a call may have lost its own. */
  output?: string;
  failed?: boolean;
  pending?: boolean;
}

/** A command and what it printed, folded to its end. */
export function CommandOutput({ command, output, failed = false, pending }: CommandOutputProps) {
  const [isWhole, setWhole] = useState(false);
  const printed = useMemo(() => printedText(output ?? "").trimEnd(), [output]);
  const lines = printed.split("\n");
  const hidden = isWhole ? 0 : Math.max(0, lines.length - SHOWN_LINES);
  const silence = output === undefined ? "Output not recorded" : "No output";
  return (
    <div className={styles.box}>
      {command && (
        <p className={styles.command}>
          <span aria-hidden>$ </span>
          {command}
        </p>
      )}
      {hidden > 0 && (
        <PlainButton className={styles.earlier} onClick={() => setWhole(true)}>
          Show {plural(hidden, "earlier line")}
        </PlainButton>
      )}
      {printed === "" ? (
        <p className={styles.nothing}>{pending ? "Running" : silence}</p>
      ) : (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls is scrolled by keys too.
        <pre className={styles.lines} data-failed={failed} tabIndex={0}>
          {lines.slice(hidden).join("\n")}
        </pre>
      )}
    </div>
  );
}
