import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { AgentGlyph } from "../marks/agent.tsx";
import styles from "./welcome.module.css";

const BODY =
  "In Local, Wendrel and memory run on your own key, on this Mac. Add an Anthropic or OpenAI key, or point Quillmere at a model running on this Mac.";

interface KeyNeededProps {
  onAddKey: () => void;
}

/** In place of the welcome, where the assistant answers on the person's own key. */
export const KeyNeeded = ({ onAddKey }: KeyNeededProps) => (
  <div className={styles.welcome}>
    <div>
      <AgentGlyph agent="wendrel" size={36} />
      <h2 className={styles.title}>Wendrel needs a model key</h2>
      <p className={styles.lead}>{BODY}</p>
      <PrimaryButton className={styles.add} onClick={onAddKey}>
        Add a key in Settings
      </PrimaryButton>
    </div>
  </div>
);

/** Says above the box why a question was not sent. What the page tells already is not said again. */
export const KeyNeededLine = ({ onAddKey, isTold }: KeyNeededProps & { isTold: boolean }) => (
  <div role="status" className={styles.line}>
    <p>
      <b>Wendrel needs a model key.</b> {!isTold && BODY}
    </p>
    <SecondaryButton size="small" onClick={onAddKey}>
      Add a key in Settings
    </SecondaryButton>
  </div>
);
