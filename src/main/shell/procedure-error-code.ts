import { apiErrorCode, isSignedOutError } from "@quillmere/api-client/client-errors.ts";

/** What a window branches on. A failure that says nothing about the request, such as no network, has none. */
export function procedureErrorCode(error: unknown): string | null {
  return apiErrorCode(error) ?? (isSignedOutError(error) ? "UNAUTHORIZED" : null);
}
