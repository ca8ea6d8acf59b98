import { Refusal } from "../refusal.ts";

/** SQLite's codes for "malformed" and "not a database". Higher bits say where. */
const DAMAGE = new Set([11, 26]);

/**
 * What to throw in place of an error of SQLite. Only the person can mend a damaged file, so they are
 * told which one it is.
 */
export function explained(error: unknown, file: string): unknown {
  const { errcode }: Record<string, unknown> = Object(error);
  if (!DAMAGE.has(Number(errcode) & 0xff)) return error;
  const advice = "Restore it from a backup or move it away, with the files named alike beside it.";
  const refusal = new Refusal("PRECONDITION_FAILED", `The file ${file} is damaged. ${advice}`);
  refusal.cause = error;
  return refusal;
}
