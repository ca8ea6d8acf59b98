import { uuidV5 } from "@quillmere/api-client/uuid-v5.ts";

/** Never changes: every store derives the same id for the same object. */
const NAMESPACE = "b1f7d3a4-5c2e-4e98-8a6b-0d94c7e1f352";

/** The id of an object that another system made: an agent, a ticket, a commit, a repository. */
export function entityIdOf(source: string, sourceId: string): string {
  return uuidV5(`${source}\0${sourceId}`, NAMESPACE);
}

/** An issue of a tracker, by the key that it had first. */
export function ticketId(provider: string, key: string): string {
  return entityIdOf(provider, key);
}

export function trackerPersonId(provider: string, userId: string): string {
  return entityIdOf(provider, `user:${userId}`);
}

export function trackerProjectId(provider: string, externalId: string): string {
  return entityIdOf(provider, `project:${externalId}`);
}
