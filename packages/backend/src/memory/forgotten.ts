import { wordsOf } from "@quillmere/schema/memory-claims.ts";
import type { Sql } from "../store/sql.ts";

/** Fewer words stand in many texts that have nothing to do with what was forgotten. */
const FEWEST_WORDS = 3;

/**
 * Whether a text repeats something that people forgot or corrected. Its session still says it, and a
 * model may have noted it, but neither is handed out again.
 */
export function forgottenIn(sql: Sql): (text: string) => boolean {
  const rows = sql.all<{ statement: string }>`
    SELECT statement FROM forgotten_memories CROSS JOIN memories USING (event_id)`;
  const forgotten = new Set(rows.map(({ statement }) => wordsOf(statement)));
  const long = [...forgotten].filter((words) => words.split(" ").length >= FEWEST_WORDS);
  if (forgotten.size === 0) return () => false;
  return (text) => {
    const words = wordsOf(text);
    return (
      forgotten.has(words) || long.some((statement) => ` ${words} `.includes(` ${statement} `))
    );
  };
}
