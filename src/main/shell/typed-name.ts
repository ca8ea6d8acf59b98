const LONGEST = 80;

/** A workspace's or team's name as a person typed it, with single blanks; nothing when it is empty or too long. */
export function typedName(name: unknown): string | undefined {
  const cleaned = typeof name === "string" ? name.replace(/\s+/g, " ").trim() : "";
  return cleaned !== "" && cleaned.length <= LONGEST ? cleaned : undefined;
}
