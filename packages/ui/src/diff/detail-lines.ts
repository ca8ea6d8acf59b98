export interface DetailLine {
  key: string;
  value: string;
}

/** A tool call's raw input, one row for each field. */
export function detailLines(input: unknown): DetailLine[] {
  if (input === undefined || input === null) return [];
  if (typeof input !== "object" || Array.isArray(input))
    return [{ key: "input", value: textOf(input) }];
  return Object.entries(input).map(([key, value]) => ({ key, value: textOf(value) }));
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : (JSON.stringify(value, null, 1) ?? "");
}
