import { z } from "zod";
import { mutation } from "./procedure.ts";

export const deviceProcedures = {
  "devices.register": mutation(
    z.object({
      deviceId: z.guid(),
      /** An X25519 key as base64url. */
      publicKey: z.string().regex(/^[A-Za-z0-9_-]{43}$/),
    }),
  ).answers<null>(),
  "devices.revoke": mutation(z.object({ deviceId: z.guid() })).answers<null>(),
};
