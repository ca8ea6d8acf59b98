import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../../controls/button.tsx";
import { copyText } from "../../../menus/copy-text.ts";
import styles from "./conflict-review.module.css";
import type { DocView } from "./doc-view.ts";

type ConflictReviewProps = NonNullable<DocView["review"]> & { onUseTheirs: () => void };

/** What the doc did not take, beside the doc, for the person to copy. Nothing is merged for them. */
export function ConflictReview({ mine, theirs, reason, onUseTheirs }: ConflictReviewProps) {
  const [isCopied, setCopied] = useState(false);
  return (
    <section aria-label="Your text and the saved doc" className={styles.review}>
      <p>{reason ?? "Someone saved a newer version."} Yours is on the left and was not saved.</p>
      <div className={styles.texts}>
        <h2>Yours, not saved</h2>
        <h2>Saved, version {theirs.version}</h2>
        <pre>{mine}</pre>
        <pre>{theirs.body}</pre>
      </div>
      <div className={styles.buttons}>
        <PrimaryButton
          onClick={async () => {
            if (await copyText(mine)) setCopied(true);
          }}
        >
          {isCopied ? "Copied" : "Copy yours"}
        </PrimaryButton>
        <SecondaryButton onClick={onUseTheirs}>Keep editing theirs</SecondaryButton>
      </div>
    </section>
  );
}
