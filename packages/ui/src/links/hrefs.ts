import { EVENT_ID } from "@quillmere/schema/ids.ts";

/** A record with a page of its own. */
export interface Linked {
  entityId: string;
}

export interface LinkedSession extends Linked {
  sessionId?: string | null;
}

/** A session's page. An event opens the conversation there; another view has no place for it. */
export function sessionHref(
  { entityId, sessionId }: LinkedSession,
  view = "conversation",
  { eventId }: { eventId?: string | null } = {},
): string {
  const isConversation = view === "conversation";
  const event = isConversation ? eventParam(eventId) : undefined;
  const query = new URLSearchParams();
  if (sessionId) query.set("sid", sessionId);
  if (!isConversation) query.set("view", view);
  if (event) query.set("event", event);
  return query.size === 0 ? `/sessions/${entityId}` : `/sessions/${entityId}?${query}`;
}

export function eventParam(value: unknown): string | undefined {
  return typeof value === "string" && EVENT_ID.test(value) ? value : undefined;
}

export const issueHref = ({ entityId }: Linked) => `/issues/${entityId}`;
export const projectHref = ({ entityId }: Linked) => `/projects/${entityId}`;
export const teamHref = ({ entityId }: Linked) => `/teams/${entityId}`;
export const docHref = ({ entityId }: Linked) => `/knowledge/${encodeURIComponent(entityId)}`;
export const profileHref = (principalId: string) => `/people/${encodeURIComponent(principalId)}`;

/** A session that a teammate shared. */
export const sharedSessionHref = (owner: string, sessionId: string) =>
  `/shared-sessions/${encodeURIComponent(owner)}/${encodeURIComponent(sessionId)}`;

const PAGE_PATH =
  /^\/(?:issues|knowledge|people|projects|sessions|shared-sessions|teams|views)(?:\/[^/?#]+){0,2}(?:[?#]|$)/;

/** Whether a text's link leads to a page of the app. Agents also link files by absolute paths. */
export const isPagePath = (href: string): boolean => PAGE_PATH.test(href);

/** The absolute address of an in-app path, on the page's own origin when none is given. */
export function webLink(href: string, origin?: string | null): string {
  return new URL(href, origin || window.location.origin).href;
}

/** A part of an address as it reads. One that is encoded wrongly stays as it is. */
export function decoded(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
