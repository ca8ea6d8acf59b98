/**
 * Whether the system says, in its own words, that nothing answered: no connection, or none in time.
 * Those words ("fetch failed", "connect ENOENT …") are nothing for a person.
 */
export function isNoAnswer(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  if (error.name === "TimeoutError") return true;
  // `fetch` wraps what went wrong. A file that cannot be used has a path, a connection has none.
  if (error instanceof TypeError) return error.cause !== undefined;
  return "code" in error && typeof error.code === "string" && !("path" in error);
}
