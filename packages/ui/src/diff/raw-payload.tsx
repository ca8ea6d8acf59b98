/*
 * Shows the raw input and result of an edit's call behind a button that starts closed.
 * `hasPayload` tells beforehand whether there would be a row to show, and the context carries the
 * switch, off by default, for offering it at all.
 */
import { createContext, useState } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { detailLines } from "./detail-lines.ts";
import type { EditTool } from "./file-diff-model.ts";
import styles from "./raw-payload.module.css";

/**
 * For each value by itself, with the ellipsis counted in.
 */
const MAX_LENGTH = 600;

/** Whether edits offer the raw payload of their call. For debugging: no screen of the app turns it on. */
export const RawPayloadContext = createContext(false);

/**
 * Asks the same two questions that build the rows in `RawPayloadDisclosure`; change both together,
 * or a button may open on an empty list. An empty result counts as none.
 */
export function hasPayload({ input, resultContent }: EditTool): boolean {
  return detailLines(input).length > 0 || Boolean(resultContent);
}

interface RawPayloadDisclosureProps {
  input: unknown;
  resultContent?: string;
  failed: boolean;
}

/** What the harness sent for an edit, field by field. */
export function RawPayloadDisclosure({ input, resultContent, failed }: RawPayloadDisclosureProps) {
  const [isOpen, setIsOpen] = useState(false);
  // Only this row has a `failed` field, which the drawing below looks for, so input rows are never
  // marked as failed.
  const result = { key: failed ? "error" : "result", value: resultContent ?? "", failed };
  const rows = [...detailLines(input), ...(resultContent ? [result] : [])];
  return (
    <div className={styles.payload}>
      <PlainButton
        className={styles.toggle}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isOpen ? "Hide raw payload" : "Show raw payload"}
      </PlainButton>
      {isOpen && (
        <dl className={styles.rows}>
          {rows.map((row) => (
            <div key={row.key} data-failed={"failed" in row && row.failed}>
              <dt>{row.key}</dt>
              <dd>{clipped(row.value)}</dd>
            </div>
          ))}
        </dl>
      )}
    </div>
  );
}

/**
 * A value of 600 stays whole; one of 601 keeps its first 599 and gets the ellipsis, 600 again.
 */
function clipped(value: string): string {
  return value.length > MAX_LENGTH ? `${value.slice(0, MAX_LENGTH - 1)}…` : value;
}
