import type { SessionHead } from "@quillmere/schema/procedures/terminal.ts";
import type { ReadContext } from "../read-context.ts";
import { isNative } from "../read-models/folded-session.ts";
import { sessionIsLive } from "../read-models/liveness.ts";
import { namesIn } from "../read-models/names.ts";
import { reachOf } from "../read-models/reach.ts";
import { foldersOf } from "../read-models/run-facts.ts";
import { openSession, resolveSession } from "../read-models/session-lookup.ts";
import { hasRole } from "../rights/session-roles.ts";
import { wakeUp } from "../runs/wake-up.ts";

/** What a page needs first of the session that an id, or the beginning of one, names. */
export function sessionHead(context: ReadContext, idOrPrefix: string): SessionHead {
  const sessionId = resolveSession(context, idOrPrefix);
  const state = openSession(context, sessionId);
  const { created, title, name } = state;
  const { reach } = reachOf(state, sessionIsLive(context.sql, sessionId, context.now));
  const wakeOn = reach === "none" ? wakeUp(context, sessionId, state)?.machineName : undefined;
  const [cwd, ...otherFolders] = foldersOf(context.sql, state);
  return {
    sessionId,
    entityId: sessionId,
    agent: created?.agent ?? null,
    cwd: cwd ?? null,
    ...(otherFolders.length > 0 && { otherFolders }),
    title: title?.value ?? "",
    ...(name?.value && { name: name.value }),
    startedBy: namesIn(context).get(created?.starterId ?? "") ?? null,
    kind: isNative(state) ? "native" : "captured",
    reach,
    ...(created?.isCopy && { isCopy: true }),
    ...(wakeOn && { wakeOn }),
    ...(!hasRole(context, "steerer", sessionId) && { isReader: true }),
  };
}
