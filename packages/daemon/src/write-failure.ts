import { ProcedureCallError, signInFailure } from "@quillmere/api-client/client-errors.ts";

/**
 * Why a write did not arrive: its backend is away or takes nobody, has a fault of its own, or
 * refused the write for good.
 */
export function writeFailure(error: unknown): "away" | "fault" | "refused" {
  if (signInFailure(error) !== "other") return "away";
  const status = error instanceof ProcedureCallError ? error.data?.httpStatus : undefined;
  return status !== undefined && status >= 500 ? "fault" : "refused";
}
