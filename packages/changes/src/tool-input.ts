/** Where a path stands in a tool's input, the likeliest key first. */
const PATH_KEYS = ["file_path", "path", "notebook_path", "filePath"];

export type InputFields = Readonly<Record<string, unknown>>;

export interface SalvagedInput {
  /** None when nothing of the input can be used. */
  fields?: InputFields;
  isTruncated: boolean;
}

/**
 * A tool's input, which capture may have cut in the middle of its JSON. Of a cut one only the path
 * is used: a diff from half a text would be false.
 */
export function salvageInput(input: unknown): SalvagedInput {
  if (input === undefined) return { isTruncated: false };
  if (isFields(input)) return { fields: input, isTruncated: false };
  if (typeof input !== "string") return { isTruncated: true };
  const parsed = parseFields(input);
  if (parsed) return { fields: parsed, isTruncated: false };
  for (const key of PATH_KEYS) {
    const path = quotedValue(input, key);
    if (path) return { fields: { [key]: path }, isTruncated: true };
  }
  return { isTruncated: true };
}

export function isFields(value: unknown): value is InputFields {
  return typeof value === "object" && value !== null;
}

/** The object or list that a JSON text holds. */
export function parseFields(text: string): InputFields | undefined {
  if (!/^\s*[{[]/.test(text)) return undefined;
  try {
    const parsed: unknown = JSON.parse(text);
    return isFields(parsed) ? parsed : undefined;
  } catch {
    return undefined;
  }
}

/** The text after `"key":` in a broken JSON text, if it is there whole. */
function quotedValue(text: string, key: string): string | undefined {
  const [, quoted] =
    new RegExp(`"${key}"\\s*:\\s*("(?:[^"\\\\]|\\\\.){1,4096}")`, "s").exec(text) ?? [];
  if (!quoted) return undefined;
  try {
    return textOf(JSON.parse(quoted));
  } catch {
    return quoted.slice(1, -1);
  }
}

export function pathOf(fields: InputFields): string | undefined {
  return PATH_KEYS.map((key) => textOf(fields[key])).find((path) => path);
}

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}
