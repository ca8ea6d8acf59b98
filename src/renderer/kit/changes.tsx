import { accumulate } from "@quillmere/changes/file-summaries.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";
import { DiffPanel } from "@quillmere/ui/diff/diff-panel.tsx";
import { FileDiff } from "@quillmere/ui/diff/file-diff.tsx";
import { FullDiffOpener } from "@quillmere/ui/diff/full-diff.tsx";
import { WhyOpener } from "@quillmere/ui/why/why-opener.tsx";
import { Framed, Group } from "./group.tsx";

const ignore = () => undefined;

const LINES = [
  " export interface Line {",
  "   quantity: number;",
  "-  price: number; // euros",
  "+  cents: number; // never a fraction",
  " }",
  " ",
  "-export function total(lines: Line[]): number {",
  "-  return lines.reduce((sum, l) => sum + l.quantity * l.price, 0);",
  "+export function totalCents(lines: Line[]): number {",
  "+  return lines.reduce((sum, l) => sum + l.quantity * l.cents, 0);",
  " }",
];

const change = (fields: Partial<FileChange>): FileChange => ({
  path: "src/invoices/totals.ts",
  kind: "modified",
  fidelity: "full",
  toolUseId: JSON.stringify(fields),
  toolName: "Edit",
  ...fields,
});

const EDIT = change({
  patch: [{ oldStart: 12, oldLines: 8, newStart: 12, newLines: 8, lines: LINES }],
});
const CREATED = change({
  path: "migrations/0014_line_cents.sql",
  kind: "created",
  fidelity: "result_only",
  new: "-- Fills the new column once.\nALTER TABLE lines ADD COLUMN cents INTEGER;\nUPDATE lines SET cents = round(price * 100);\n",
});
const OLD = LINES.filter((line) => !line.startsWith("+")).map((line) => line.slice(1));
const DELETED = change({ path: "src/old.ts", kind: "deleted", old: OLD.join("\n") });
const CUT = change({ fidelity: "truncated" });
const FILES = accumulate([EDIT, CREATED, DELETED]);

/** One edit in a conversation, in each state that it may be in. */
export function Edits() {
  return (
    <Group title="Edits of a file">
      <FullDiffOpener onOpen={ignore}>
        <FileDiff change={EDIT} defaultOpen />
        <FileDiff change={CREATED} defaultOpen tool={{ status: "pending" }} />
        <FileDiff
          change={EDIT}
          defaultOpen
          tool={{ status: "error", resultContent: "String to replace not found in file." }}
        />
        <FileDiff change={CUT} />
        <FileDiff change={DELETED} />
      </FullDiffOpener>
    </Group>
  );
}

export function Panel() {
  return (
    <Group title="Changes panel" wide>
      <WhyOpener onOpen={ignore}>
        <Framed>
          <div style={{ height: 420 }}>
            <DiffPanel files={FILES} onClose={ignore} unrecorded={new Set()} />
          </div>
        </Framed>
      </WhyOpener>
    </Group>
  );
}
