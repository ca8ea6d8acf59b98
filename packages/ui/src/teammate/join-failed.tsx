import { useState } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { copyText } from "../menus/copy-text.ts";
import styles from "./join-failed.module.css";

/** What a person can run by hand. */
const TERMINAL_COMMAND = /quillmere tui [\da-f-]{36}/i;
/** The sentence that the command comes in. */
const TERMINAL_TAIL = /\s*To follow it in a terminal instead, run: .*$/m;

/** Why a teammate's session could not be joined, with the command that may still follow it. */
export function JoinFailed({ message }: { message: string }) {
  const [command] = TERMINAL_COMMAND.exec(message) ?? [];
  const [isCopied, setCopied] = useState(false);
  return (
    <div className={styles.failed}>
      <p role="alert">{command ? message.replace(TERMINAL_TAIL, "") : message}</p>
      {command && (
        <p className={styles.terminal}>
          To follow it in a terminal instead, run
          <code>{command}</code>
          <SecondaryButton
            size="small"
            onClick={async () => setCopied((await copyText(command)) || isCopied)}
          >
            {isCopied ? "Copied" : "Copy"}
          </SecondaryButton>
        </p>
      )}
    </div>
  );
}
