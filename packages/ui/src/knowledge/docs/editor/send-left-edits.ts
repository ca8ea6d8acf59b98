import type { Contract, PathAnswer } from "@quillmere/schema/procedures/contract.ts";
import type { DocsApi } from "../api.ts";
import type { DocStreamConnect } from "../stream.ts";
import { deliverEdits } from "./deliver-edits.ts";
import { docsWithUnsent, openUnsentPlace, takeOverUnsent } from "./unsent-place.ts";

const WITHIN_MS = 30_000;

/**
 * Sends what a person wrote in docs whose windows went before it had arrived. What a doc refuses waits
 * for its person to open it. Answers how many docs got something.
 */
export async function sendLeftEdits(
  api: Pick<DocsApi, "edit" | "saveOnLeave">,
  connect: DocStreamConnect,
  { principalId: me, formerIds = [] }: PathAnswer<Contract, "principals.me">,
): Promise<number> {
  let sent = 0;
  await takeOverUnsent(me, formerIds);
  for (const entityId of docsWithUnsent(me)) {
    const place = await openUnsentPlace({ entityId, me }, "left");
    const unsent = place?.read();
    if (place && unsent) {
      const delivery = { api, connect, entityId, unsent, withinMs: WITHIN_MS };
      if ((await deliverEdits(delivery)).status === "delivered") {
        place.keep(undefined);
        api.saveOnLeave(entityId);
        sent += 1;
      }
    }
    place?.leave();
  }
  return sent;
}
