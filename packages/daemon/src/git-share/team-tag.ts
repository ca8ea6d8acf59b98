import { hash } from "node:crypto";

/** How a list in git says whose it is: only the team's people know the id behind it. */
export function teamTag(orgId = ""): string {
  return hash("sha256", `quillmere team ${orgId}`).slice(0, 16);
}
