/** What a token source answers. Only `ok` lets a request leave this computer. */
export type TokenAnswer =
  | { status: "ok"; token: string }
  | { status: "signed-out" | "offline" | "other-api"; reason: string };

/** Where the procedure client gets its bearer. */
export interface TokenSource {
  token(options?: { forceRefresh?: boolean }): Promise<TokenAnswer>;
}

/** Always the same bearer, such as that of the Local daemon. */
export function staticTokenSource(token: string): TokenSource {
  return { token: async () => ({ status: "ok", token }) };
}
