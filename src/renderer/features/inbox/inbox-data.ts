import type { InboxBox, InboxRow } from "@quillmere/schema/inbox.ts";
import type { Principal } from "@quillmere/schema/procedures/principals.ts";
import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import type { ForwardTarget } from "@quillmere/ui/inbox/inbox-model.ts";
import type { InboxWrites } from "@quillmere/ui/inbox/inbox-writes.ts";
import { readBox } from "../../lib/inbox-box.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

export interface InboxAnswer {
  box: InboxBox;
  rows: readonly InboxRow[];
  principals: readonly Principal[];
  meId: string | undefined;
}

export async function loadInboxScreen(api: DesktopApi, box: InboxBox): Promise<InboxAnswer> {
  const [rows, principals, meId] = await Promise.all([
    readBox(api, box),
    api.query("principals.list"),
    readMe(api),
  ]);
  return { box, rows, principals, meId };
}

/** Who reads; a backend that cannot say it still shows the rest. */
export async function readMe(api: DesktopApi): Promise<string | undefined> {
  try {
    return (await api.query("principals.me")).principalId;
  } catch {
    return undefined;
  }
}

export function inboxWrites(api: DesktopApi): InboxWrites {
  return {
    mark: (keys, change) =>
      saying(
        "could not update the inbox",
        api.mutate("inbox.mark", { keys: [...keys], ...change }),
      ),
    forward: (target, to, note) => {
      const sent = { target: targetOf(target), to: [...to], ...(note && { note }) };
      return saying("could not forward it", api.mutate("inbox.forward", sent));
    },
    comment: (entityId, text) =>
      saying("could not post the comment", api.mutate("items.comment", { entityId, text })),
    messageSession: (sessionId, text) =>
      saying(
        "could not send the message",
        api.mutate("sessions.postMessage", { sessionId, text, target: "room" }),
      ),
    setIssueStatus: (entityId, status) =>
      saying("could not update the item", api.mutate("items.update", { entityId, status })),
    grantAccess: (sessionId, principalId) =>
      saying(
        "could not give access",
        api.mutate("sessions.grantAccess", { sessionId, principalId }),
      ),
  };
}

function targetOf(target: ForwardTarget) {
  return target.kind === "item"
    ? { itemEntityId: target.entityId }
    : { sessionId: target.sessionId };
}

/** A refusal has the backend's own words, or ours where it gives none. */
async function saying(fallback: string, write: Promise<unknown>): Promise<void> {
  try {
    await write;
  } catch (refusal) {
    throw new Error(ipcSentence(refusal, fallback), { cause: refusal });
  }
}
