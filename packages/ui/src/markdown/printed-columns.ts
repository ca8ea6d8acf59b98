import type { Code } from "mdast";

/** Between columns. After a sentence many people type two blanks. */
const GAP = /[^\s.?!](?: {2,}|\t)\S/;

/** Lines that a terminal printed in columns, as they are; nothing for other words. */
export function asPrinted(value: string): Code | undefined {
  const lines = value.split("\n");
  if (lines.filter((line) => GAP.test(line)).length < 2) return undefined;
  const hChildren: NonNullable<Code["data"]>["hChildren"] = lines.map((line) => {
    const text = { type: "text" as const, value: `${line}\n` };
    // What a person wrote above it may be long: it wraps.
    return GAP.test(line)
      ? text
      : { type: "element", tagName: "span", properties: {}, children: [text] };
  });
  return { type: "code", value, data: { hName: "samp", hChildren } };
}
