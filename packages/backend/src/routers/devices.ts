import type { WriteContext } from "../context.ts";
import { deviceOf } from "../read-models/devices.ts";
import { hostedOnly, notFound, Refusal } from "../refusal.ts";
import type { Router } from "./router.ts";

export const devicesRouter: Router = {
  writer: {
    "devices.register": registerDevice,
    "devices.revoke": revokeDevice,
  },
};

function registerDevice(
  context: WriteContext,
  { deviceId, publicKey }: { deviceId: string; publicKey: string },
): null {
  const { sql, caller, workspace } = context;
  if (workspace.side === "local") throw hostedOnly();
  const known = deviceOf(sql, deviceId);
  if (known?.revoked) throw new Refusal("FORBIDDEN", "This computer's relay key was revoked.");
  if (known && (known.public_key !== publicKey || known.principal_id !== caller.principalId)) {
    throw new Refusal("CONFLICT", "This computer is registered with another key already.");
  }
  if (!known) {
    const { principalId } = caller;
    context.append("quillmere.device.registered", { deviceId, publicKey, principalId });
  }
  return null;
}

function revokeDevice(context: WriteContext, { deviceId }: { deviceId: string }): null {
  const { sql, caller, workspace } = context;
  if (workspace.side === "local") throw hostedOnly();
  const known = deviceOf(sql, deviceId);
  if (!known || known.revoked) return null;
  const { principal_id: principalId } = known;
  if (principalId !== caller.principalId && !caller.isAdmin) throw notFound();
  context.append("quillmere.device.revoked", { deviceId, principalId, reason: "owner" });
  return null;
}
