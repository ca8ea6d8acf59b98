import { z } from "zod";
import { RelayDeviceId, X25519PublicKey } from "../relay/devices.ts";
import { mutation } from "./procedure.ts";

export const deviceProcedures = {
  "devices.register": mutation(
    z.object({ deviceId: RelayDeviceId, publicKey: X25519PublicKey }),
  ).answers<null>(),
  "devices.revoke": mutation(z.object({ deviceId: RelayDeviceId })).answers<null>(),
};
