import type { DistilledClaim } from "@quillmere/schema/distillate.ts";
import { fieldsOf, isFields, listOf } from "../live/fields.ts";

/** A session's conclusion, as far as it has one. */
export interface Conclusion {
  outcome: DistilledClaim;
  decisions: readonly DistilledClaim[];
  openQuestions: readonly DistilledClaim[];
  deadEnds: readonly DistilledClaim[];
}

/** The conclusion in a stored record; of one that abstains or is broken nothing. */
export function okDistillate(raw: unknown): Conclusion | undefined {
  const { status = "ok", ...fields } = fieldsOf(raw);
  const [outcome] = claimOf(fields.outcome);
  if (status !== "ok" || !outcome) return undefined;
  return {
    outcome,
    decisions: listOf(fields.decisions).flatMap(claimOf),
    openQuestions: listOf(fields.openQuestions).flatMap(claimOf),
    deadEnds: listOf(fields.deadEnds).flatMap(claimOf),
  };
}

function claimOf(entry: unknown): DistilledClaim[] {
  if (!isFields(entry) || typeof entry.text !== "string" || !Array.isArray(entry.citations)) {
    return [];
  }
  const citations = entry.citations.filter((id) => typeof id === "string");
  return [{ text: entry.text, citations }];
}
