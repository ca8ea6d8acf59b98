/*
 * Checks that the two splitters give the same parts wherever a text is cut, and that they give up
 * on a value without end. A helper makes a new splitter for each possible cut, feeds it both
 * halves and compares what came out.
 */
import { expect, test } from "vitest";
import { lineSplitter, type Splitter, sseSplitter } from "./splitters.ts";

/** Feeds a text whole, then in two parts cut at every byte, and expects the same each time. */
function splitEverywhere<Part>(text: string, make: (keep: (part: Part) => void) => Splitter) {
  const bytes = new TextEncoder().encode(text);
  // The first and last cuts leave one half empty, so results[0] is the text pushed as one chunk.
  const results = Array.from({ length: bytes.length + 1 }, (_, cut) => {
    const parts: Part[] = [];
    const splitter = make((part) => parts.push(part));
    splitter.push(bytes.subarray(0, cut));
    splitter.push(bytes.subarray(cut));
    splitter.end();
    return parts;
  });
  for (const result of results) expect(result).toEqual(results[0]);
  return results[0];
}

// é takes two bytes and the emoji four, so some cuts fall within a character. The last line has no
// break and comes out through end().
test("lines come whole wherever their bytes were cut", () => {
  const text = '{"a":"é🙂"}\r\n\n  \n{"b":1}\n{"last":true}';
  expect(splitEverywhere(text, lineSplitter)).toEqual(['{"a":"é🙂"}', '{"b":1}', '{"last":true}']);
});

test.each([
  { text: "event: edit\ndata: 1\n\n", events: [{ event: "edit", data: "1" }] },
  { text: "data:é\r\n\r\n", events: [{ event: "message", data: "é" }] },
  {
    text: "data: a\r:beat\rid: 7\rretry: 1\rdata:  b\r\r",
    events: [{ event: "message", data: "a\n b" }],
  },
  { text: "data\n\n", events: [{ event: "message", data: "" }] },
  { text: "event: none\n\ndata: x\n\n", events: [{ event: "message", data: "x" }] },
  { text: "data: open\n", events: [] },
  { text: "data: closed\n\r", events: [{ event: "message", data: "closed" }] },
])("events of $text", ({ text, events }) => {
  // In "data: closed\n\r" the last "\r" is held back until end(), because a "\n" might still
  // follow it.
  expect(splitEverywhere(text, sseSplitter)).toEqual(events);
});

test.each([
  { what: "A line", make: lineSplitter, chunk: "a".repeat(1 << 20) },
  { what: "An event", make: sseSplitter, chunk: `data: ${"a".repeat(1 << 20)}\n` },
])("$what without end is refused before it fills the memory", ({ make, chunk }) => {
  const splitter = make(() => undefined);
  const bytes = new TextEncoder().encode(chunk);
  expect(() => {
    // The limit is 16 Mi characters. The line passes it at the 17th chunk; the event already at
    // the 16th, since its joined data also counts 15 line breaks.
    for (let sent = 0; sent < 64; sent += 1) splitter.push(bytes);
  }).toThrow("too long");
});
