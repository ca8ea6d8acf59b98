/*
 * Shows how text from a conversation looks: a markdown message with mentions, chips inside a
 * sentence, and message bubbles. The markdown gets its text, the list of mentions and a reader
 * that turns ids into names. The chips and bubbles take their content directly as props.
 */
import { MessageBubble } from "@quillmere/ui/conversation/rows/message-bubble.tsx";
import { MessageMarkdown } from "@quillmere/ui/markdown/message-markdown.tsx";
import {
  DocChip,
  IssueChip,
  MissingChip,
  PersonChip,
  SessionChip,
} from "@quillmere/ui/marks/object-chips.tsx";
import { Group } from "./group.tsx";

/**
 * The lines start at the left edge because an indent inside a template literal would become part
 * of the markdown. Backticks are escaped, or the first one would end the string.
 */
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
/**
 * The reader is Ada, who is also mentioned, so the message holds a mention of the reader's own id.
 * `nameOf` gives undefined for an id that `NAMES` lacks.
 */
const READER = { meId: "ada", nameOf: (id: string) => NAMES.get(id) };
/**
 * `gone` is missing from `NAMES` on purpose of coverage: `nameOf("gone")` is undefined, and the
 * text has no such mention either.
 */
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

/** Things of the workspace inside a sentence, at both sizes of text. */
export function Chips() {
  // JSX drops a line break together with the spaces around it, so each `{" "}` keeps a chip apart
  // from the word after it. One element is used for both paragraphs below, which React mounts as
  // two separate copies.
  const sentence = (
    <>
      No agent is on <IssueChip href="/issues/1" issueRef="FER-134" status="Todo" category="todo" />{" "}
      yet. <PersonChip principalId="marek" name="Marek Oliva" /> wrote{" "}
      <DocChip href="/knowledge/1" title="How reports are read" />, and{" "}
      <SessionChip href="/sessions/1" title="Find why reports are slow" agent="codex" live /> goes
      on with{" "}
      <IssueChip
        href="/issues/2"
        issueRef="FER-107"
        title="Replace the date picker on Reports, and on every page that has one"
        status="In Progress"
        category="in_progress"
      />
      .{" "}
      <MissingChip title="This session doesn't exist or isn't shared with you.">
        Session not available
      </MissingChip>
    </>
  );
  return (
    <Group title="Names in a text">
      <p style={{ font: "400 13.5px / 21px var(--sans)" }}>{sentence}</p>
      <p style={{ font: "400 15px / 24px var(--sans)" }}>{sentence}</p>
    </Group>
  );
}

export function Bubbles() {
  // Covers the three values of `to`, and a last bubble without sender, time or foot.
  return (
    <Group title="Messages">
      <MessageBubble to="agent" sender="Ada Moreno" time="10:42" foot="Read by Claude Code · 10:43">
        Keep the public functions as they are.
      </MessageBubble>
      <MessageBubble to="room" sender="Priya Nair" note="to the room" time="10:44">
        I look at the invoices meanwhile.
      </MessageBubble>
      <MessageBubble to="terminal" sender="Ada Moreno" time="10:50">
        Typed in the terminal.
      </MessageBubble>
      <MessageBubble to="agent">What is behind FER-134?</MessageBubble>
    </Group>
  );
}
