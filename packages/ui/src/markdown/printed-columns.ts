import type { Code } from "mdast";

/** Between columns. After a sentence many people type two blanks. */
const GAP = /[^\s.?!](?: {2,}|\t)\S/;
const INDENT = /^(?: {2}|\t)\s*(?=\S)/;

/** Columns of a terminal, and traces or code with steps, as they are; nothing for other words. */
export function asPrinted(value: string): Code | undefined {
  const lines = value.split("\n");
  const depths = new Set(lines.map((line) => INDENT.exec(line)?.[0] ?? ""));
  // One step is also how people set words apart.
  if (lines.filter((line) => GAP.test(line)).length < 2 && depths.size < 3) return undefined;
  const hChildren: NonNullable<Code["data"]>["hChildren"] = lines.map((line) => {
    const text = { type: "text" as const, value: `${line}\n` };
    // What a person wrote above it may be long: it wraps.
    return GAP.test(line)
      ? text
      : { type: "element", tagName: "span", properties: {}, children: [text] };
  });
  return { type: "code", value, data: { hName: "samp", hChildren } };
}
