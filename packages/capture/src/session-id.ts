import { uuidV5 } from "@quillmere/api-client/uuid-v5.ts";
import { UUID } from "@quillmere/schema/ids.ts";

/** Never changes: it is part of the ids of sessions that people have already. */
const NAMESPACE = "6f0a2c1e-8d35-4b79-9e42-c5d1b7a3f068";

/** Our id of a session: the agent's own where that is a UUID, else always the same one made of it. */
export function sessionIdOf(harness: string, theirId: string): string {
  return UUID.test(theirId) ? theirId.toLowerCase() : madeSessionId(harness, theirId);
}

export function madeSessionId(harness: string, theirId: string): string {
  return uuidV5(`${harness}:${theirId}`, NAMESPACE);
}
