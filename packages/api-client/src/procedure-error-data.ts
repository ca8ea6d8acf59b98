import { z } from "zod";

/** Why a backend turned the person away for a workspace's sake. */
const AccessRefusal = z.enum(["not_invited", "access_ended", "not_member"]);

/** The data of an error answer. */
export const ProcedureErrorData = z.object({
  /** The protocol's name, such as NOT_FOUND. */
  code: z.string().optional().catch(undefined),
  httpStatus: z.number().optional().catch(undefined),
  access: AccessRefusal.optional().catch(undefined),
});
export type ProcedureErrorData = z.infer<typeof ProcedureErrorData>;
