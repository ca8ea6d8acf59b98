import { MessageMarkdown } from "@quillmere/ui/markdown/message-markdown.tsx";
import { Group } from "./group.tsx";

const MESSAGE = `# Totals
Then I convert at the edges: \`readInvoice\` and \`formatTotal\` keep their types. See [the docs](https://example.com).

## What changes
- Store and add amounts as whole cents.
- Last month's totals must not change.

1. Migrate
2. Read

- [x] Add a column
- [ ] Fill it

> Rounded once, at the end.

\`\`\`ts
// never a fraction
export function total(lines: Line[]): number {
  return lines.reduce((sum, line) => sum + line.quantity * line.cents, 0) + "a long line that scrolls";
}
\`\`\`

| File | Added |
|---|---|
| totals.ts | 41 |
| store.ts | 28 |

---
@Ada, @Ben and @Codex know.`;

const NAMES = new Map([
  ["ada", "Ada"],
  ["ben", "Ben"],
  ["codex", "Codex"],
]);
const READER = { meId: "ada", nameOf: (id: string) => NAMES.get(id) };
const MENTIONS = [
  { id: "ada", kind: "human" },
  { id: "ben", kind: "human" },
  { id: "codex", kind: "agent" },
  { id: "gone", kind: "human" },
];

export function Texts() {
  return (
    <Group title="Markdown with mentions">
      <div>
        <MessageMarkdown text={MESSAGE} mentions={MENTIONS} reader={READER} />
      </div>
    </Group>
  );
}
