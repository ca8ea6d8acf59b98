import type { InboxBox, InboxRow, InboxRowState } from "@quillmere/schema/inbox.ts";
import { useMemo, useState } from "react";
import { isSame } from "../live/keep-rows.ts";
import type { LocalChanges } from "../live/local-changes.ts";
import { useLocalChanges } from "../live/use-local-changes.ts";

/** A row's marks, laid flat: a change of one leaves the others to the backend. */
export type Marks = InboxRowState & { key: string };

/** The backend says nothing more of a row that it leaves out: what was changed here holds. */
const KEPT = { idOf: ({ key }: Marks) => key, graceMs: Infinity };

interface Listed {
  box: InboxBox;
  answer: readonly InboxRow[];
  rows: readonly InboxRow[];
}

/**
 * The rows of a box with what was changed here. The open row stays until its reader goes on, though
 * later answers leave it out: else it would vanish under their eyes, and take a half-written reply
 * along. In the Unread box every row stays until another box is opened.
 */
export function useInboxRows(
  answer: readonly InboxRow[],
  box: InboxBox,
  openKey: string | undefined,
): { rows: readonly InboxRow[]; changes: LocalChanges<Marks> } {
  const [listed, setListed] = useState<Listed>({ box, answer, rows: answer });
  const known = useMemo(() => listed.rows.map(marksOf), [listed.rows]);
  const { rows: marks, changes } = useLocalChanges(known, KEPT);
  const rows = useMemo(() => withMarks(listed.rows, marks), [listed.rows, marks]);

  if (listed.answer !== answer || listed.box !== box) {
    const before = listed.box === box ? listed.rows : [];
    const staying = before.filter(({ key }) => box === "unread" || key === openKey);
    setListed({ box, answer, rows: [...answer, ...leftOut(staying, answer)] });
  }
  return { rows, changes };
}

const marksOf = ({ key, state }: InboxRow): Marks => ({ key, ...state });

/** A row without changes stays the same one: it is not drawn again. */
function withMarks(rows: readonly InboxRow[], marks: readonly Marks[]): readonly InboxRow[] {
  const byKey = new Map(marks.map(({ key, ...state }) => [key, state]));
  return rows.map((row) => {
    const state = byKey.get(row.key);
    return !state || isSame(state, row.state) ? row : { ...row, state };
  });
}

/** Whoever leaves a row out says that it was read, here or elsewhere. */
function leftOut(rows: readonly InboxRow[], answer: readonly InboxRow[]): InboxRow[] {
  const keys = new Set(answer.map(({ key }) => key));
  return rows
    .filter(({ key }) => !keys.has(key))
    .map((row) => ({ ...row, state: { ...row.state, read: true } }));
}
