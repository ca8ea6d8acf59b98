import type { PathInput } from "@quillmere/schema/procedures/contract.ts";
import { joinNames } from "@quillmere/schema/words.ts";
import type { WriteContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { openItem } from "../read-models/items.ts";
import { namesIn } from "../read-models/names.ts";
import { canOpenSession } from "../read-models/session-access.ts";
import { notFound, Refusal } from "../refusal.ts";
import type { Procedures } from "../routers/procedures.ts";

/** Puts an issue or a session into teammates' inboxes. Nobody is sent what they cannot open. */
export function forward(
  context: WriteContext,
  { target, to, note }: PathInput<Procedures, "inbox.forward">,
): null {
  const canOpen = (reader: Pick<ReadContext, "sql" | "caller">) =>
    "sessionId" in target
      ? canOpenSession(reader, target.sessionId)
      : openItem(reader, target.itemEntityId) !== undefined;
  if (!canOpen(context)) throw notFound();
  const { sql, workspace } = context;
  const recipients = [...new Set(to)];
  const without = recipients.filter((principalId) => {
    const isMember = workspace.members.some((member) => member.principalId === principalId);
    return !isMember || !canOpen({ sql, caller: { principalId, name: null, isAdmin: false } });
  });
  const what = "sessionId" in target ? "session" : "issue";
  if (without.length > 0) {
    const names = namesOf(context, without);
    throw new Refusal("BAD_REQUEST", `${names} cannot open this ${what}. Give them access first.`);
  }
  const sent = { to: recipients.map((id) => ({ id, kind: "human" as const })), note };
  if ("sessionId" in target)
    context.append("quillmere.session.sent_to_inbox", { ...target, ...sent });
  else context.append("quillmere.item.sent_to_inbox", { itemId: target.itemEntityId, ...sent });
  return null;
}

function namesOf(context: ReadContext, ids: readonly string[]): string {
  const known = namesIn(context);
  return joinNames(ids.map((id) => known.get(id) ?? "Somebody"));
}
