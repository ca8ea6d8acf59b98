import { SecondaryButton } from "../controls/button.tsx";
import { Card } from "../controls/card.tsx";
import styles from "./first-session.module.css";

/** Shown in a workspace that no repository saves to yet. */
export function EmptyWorkspaceBanner({ name, onAdd }: { name: string; onAdd: () => void }) {
  return (
    <Card className={styles.card}>
      <h2>{name} has no repositories yet.</h2>
      <p>
        Sessions show here once a repository saves to {name}. A repository can save to several
        workspaces, and each keeps its own copy of every session.
      </p>
      <div className={styles.buttons}>
        <SecondaryButton onClick={onAdd}>Add a repository</SecondaryButton>
      </div>
    </Card>
  );
}
