import type { Route } from "@quillmere/schema/places.ts";
import type { SearchHit } from "@quillmere/schema/procedures/search.ts";
import { targetForHref } from "../../../shared/routes.ts";

/** Where a search hit leads. */
export function routeForHit({ type, id, sessionId }: SearchHit): Route {
  switch (type) {
    case "session":
      return { kind: "session", id: sessionId || id };
    case "issue": {
      const target = targetForHref(`/issues/${encodeURIComponent(id)}`);
      return target.kind === "route" ? target.route : { kind: "issues" };
    }
    case "decision":
      return { kind: "knowledge" };
    case "ticket":
      return { kind: "issues" };
    case "person":
      return { kind: "people" };
    case "agent":
      return { kind: "agents" };
  }
}
