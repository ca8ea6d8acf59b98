import type { Route } from "@quillmere/schema/places.ts";
import type { WhySession } from "@quillmere/schema/why.ts";

/** Where a session opens, at an event when one is given; null when it cannot be opened here. */
export function routeForWhySession(
  { state, sessionId: id, owner }: WhySession,
  event: string | null | undefined,
): Route | null {
  const at = event ? { event } : {};
  if (state === "yours") return { kind: "session", id, ...at };
  return state === "teammate" && owner ? { kind: "shared-session", id, owner, ...at } : null;
}
