import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { useState } from "react";
import { SecondaryButton } from "../../controls/button.tsx";
import { type ChangesClient, useChangesClient } from "./changes-client.ts";
import styles from "./read-from-repository.module.css";

interface ReadFromRepositoryProps {
  edit: Parameters<ChangesClient["fileFromRepository"]>[0];
  onRead: (change: FileChange) => void;
}

/** The way to an edit that was too large to record: its two sides are still in the repository. */
export function ReadFromRepository({ edit, onRead }: ReadFromRepositoryProps) {
  const client = useChangesClient();
  const [state, setState] = useState<"idle" | "reading" | "failed">("idle");
  const read = async () => {
    setState("reading");
    const { ok, change } = await client.fileFromRepository(edit).catch(() => FAILED);
    if (ok && change) onRead(change);
    else setState("failed");
  };
  const isReading = state === "reading";
  return (
    <div className={styles.row}>
      <SecondaryButton size="small" disabled={isReading} onClick={read}>
        {isReading ? "Reading from the repository…" : "Show the full diff from this machine"}
      </SecondaryButton>
      {state === "failed" && (
        <p role="status">
          Couldn’t read it: the repository may have moved, or the commit was cleaned up.
        </p>
      )}
    </div>
  );
}

const FAILED = { ok: false, change: undefined };
