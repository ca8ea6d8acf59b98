let earlyMs = 120_000;

/** How long before its end a request's token is replaced. */
export function earlyRefreshMs(): number {
  return earlyMs;
}

/**
 * For a process that ends with its work: it could end before the answer to an early refresh, and the
 * old refresh token is good for nothing by then.
 */
export function refreshOnlyExpired(): void {
  earlyMs = 0;
}
