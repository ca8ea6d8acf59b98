// @vitest-environment jsdom

import { afterEach, expect, test } from "vitest";
import { chance, pick } from "../../../../../changes/test/chance.ts";
import { closeWriters, open, typeAtOnce } from "./test-writers.tsx";

afterEach(closeWriters);

const DOCS = [
  "# Log\n\nFirst line\n\n##\n\nSome text that stands\n\n##\n\nEnd\n",
  "## \n\n## \n\nlast",
  "##\n\n##\n",
  "Log\n===\n\n* one\n* two\n\n##\n\nwords  \nmore\n\n## \n\nEnd",
  "- one\n- two\n\n##\n\n- a\n-\n\n##",
] as const;
const WORDS = ["all", "lea", "a", "tall", "Middle", "ee", "end", "Last", "line", "s"] as const;
const JOINTS = [" ", " ", " ", "\n", " \n", "\n## ", "\n\n", "\n- "] as const;

test.each([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 3000])(
  "two who write in headings of their own keep every line whole (seed %i)",
  async (seed) => {
    const random = chance(seed);
    const { server, writers, settle } = await open(pick(random, DOCS), "own");
    const texts = writers.map(({ me }) => {
      const more = Array.from({ length: 6 }, () => pick(random, JOINTS) + pick(random, WORDS));
      const text = pick(random, WORDS) + more.join("");
      return me === "ben" ? text.toUpperCase() : text;
    });
    await typeAtOnce(random, writers, texts);
    await settle();
    const lines = server.text.split("\n").map((line) => line.replace(/^[-*#\\ ]*/, "").trim());
    const typed = texts.flatMap((text) => text.split(/ *\n+(?:## |- )?/));
    expect(typed.filter((line) => !lines.includes(line))).toEqual([]);
    for (const { engine } of writers) expect(engine.getSnapshot().text).toBe(server.text);
  },
);
