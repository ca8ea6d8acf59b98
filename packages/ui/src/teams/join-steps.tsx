import { INSTALL_DESKTOP_URL, LOCAL_TEAMS_JOIN_URL } from "@quillmere/schema/docs-site.ts";
import { SecondaryButton } from "../controls/button.tsx";
import { useCopied } from "../controls/copy-button.tsx";
import styles from "./join-steps.module.css";

/** What a new teammate does, ready for a message. */
export function JoinSteps({ team }: { team: string }) {
  const { isCopied, copy } = useCopied(Infinity);
  const text = joinSteps(team);
  return (
    <>
      <pre className={styles.text}>{text}</pre>
      <SecondaryButton onClick={() => void copy(text)}>
        {isCopied ? "Copied" : "Copy the steps"}
      </SecondaryButton>
    </>
  );
}

const joinSteps = (team: string): string =>
  [
    `Join ${team} on Quillmere:`,
    `1. Install the Quillmere desktop app: ${INSTALL_DESKTOP_URL}`,
    "2. On the first screen, choose Use this Mac.",
    "3. Choose Sign in, with the email address this invitation went to.",
    `4. Choose Join next to ${team}.`,
    "5. Pick our shared repository (pull the latest changes first). The team key arrives on its own.",
    `Every step: ${LOCAL_TEAMS_JOIN_URL}`,
  ].join("\n");
