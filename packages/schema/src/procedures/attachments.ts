import { z } from "zod";
import { SHA256 } from "../ids.ts";
import { mutation, query, SessionInput } from "./procedure.ts";

export const attachmentProcedures = {
  /** Null when the session's messages name no such image, or the caller may not see the session. */
  "attachments.read": query(SessionInput.extend({ sha256: z.string().regex(SHA256) })).answers<{
    mediaType: string;
    base64: string;
  } | null>(),
  "attachments.upload": mutation(
    z.object({
      name: z.string().min(1).max(255),
      mediaType: z.string().max(200),
      base64: z.string(),
    }),
  ).answers<{ location: string }>(),
};
