import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import type { Ask } from "./reads/read.ts";
import { issueRef, sessionRef } from "./refs.ts";

const MOST_SESSIONS = 200;

/** A link alone does not tell how an issue stands, or whose session it is: the lists do. */
export async function wholeRefs(ask: Ask, refs: readonly WendrelRef[]): Promise<WendrelRef[]> {
  const isLink = ({ meta }: WendrelRef) => !meta?.at;
  const links = new Set(refs.filter(isLink).map(({ kind }) => kind));
  const issues = links.has("issue") ? (await ask("issues.list", {})).issues : [];
  const { sessions } = links.has("session")
    ? await ask("sessions.list", { limit: MOST_SESSIONS })
    : { sessions: [] };
  const listed = [...issues.map(issueRef), ...sessions.map(sessionRef)];
  const whole = new Map(listed.map((ref) => [ref.href, ref]));
  return refs.map((ref) => (isLink(ref) && whole.get(ref.href)) || ref);
}
