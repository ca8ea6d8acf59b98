import { textOf } from "../../live/fields.ts";
import { readPermission } from "../fold/fold-run-event.ts";
import type { PermissionItem } from "../fold/item.ts";
import type { TimelineEvent } from "./timeline-event.ts";

/** How each request of a list of events stands, by the requests' ids. */
export function permissionStates(
  events: readonly TimelineEvent[],
): ReadonlyMap<string, PermissionItem> {
  const states = new Map<string, PermissionItem>();
  for (const { id, type, occurredAt, actorPrincipalId = null, payload } of events) {
    const requestId = textOf(payload.requestId);
    const known = requestId ? states.get(requestId) : undefined;
    switch (type.replace("quillmere.session.", "")) {
      case "permission_requested":
        if (requestId && !known) {
          states.set(requestId, readPermission({ id, at: occurredAt, requestId, payload }));
        }
        break;
      case "permission_resolved": {
        const optionId = textOf(payload.optionId);
        if (!known || known.state === "answered" || !optionId) break;
        const option = known.options.find((offered) => offered.id === optionId);
        const answer = { optionId, label: option?.label ?? optionId, actorPrincipalId };
        states.set(known.requestId, { ...known, state: "answered", answer });
        break;
      }
      case "run_ended":
      case "ended":
        for (const open of states.values()) {
          if (open.state === "open") states.set(open.requestId, { ...open, state: "expired" });
        }
        break;
    }
  }
  return states;
}
