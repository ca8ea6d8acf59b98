const LONGEST = 80;

/**
 * The name that a person typed for a workspace or a team, with single blanks; nothing when it is empty or
 * too long.
 */
export function cleanName(name: unknown): string | undefined {
  const cleaned = typeof name === "string" ? name.replace(/\s+/g, " ").trim() : "";
  return cleaned !== "" && cleaned.length <= LONGEST ? cleaned : undefined;
}
