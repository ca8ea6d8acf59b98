/** A place in a list: the sort keys of its last row, opaque to callers. */
export function cursorOf(...keys: string[]): string {
  return Buffer.from(JSON.stringify(keys)).toString("base64url");
}

/** The sort keys of a cursor; nothing when it cannot be read, which starts the list again. */
export function keysOfCursor(
  cursor: string | null | undefined,
  count: number,
): string[] | undefined {
  if (!cursor) return undefined;
  try {
    const keys: unknown = JSON.parse(Buffer.from(cursor, "base64url").toString());
    if (!Array.isArray(keys) || keys.length !== count) return undefined;
    return keys.every((key) => typeof key === "string") ? keys : undefined;
  } catch {
    return undefined;
  }
}
