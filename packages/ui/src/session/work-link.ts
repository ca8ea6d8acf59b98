import type { WorkLink } from "@quillmere/schema/procedures/session-records.ts";
import { issueHref } from "../links/hrefs.ts";

/** Where the work of a session leads: to its issue, its ticket, or a search for it. */
export function workHref({ kind, entityId, url, ref }: WorkLink): string {
  if (kind === "item") return issueHref({ entityId: entityId ?? "" });
  return url || searchHref(ref);
}

/** Whether that is outside the app. */
export const isExternalWork = ({ kind, url }: WorkLink): boolean => kind === "ticket" && !!url;

export const searchHref = (ref: string) => `/ask?q=${encodeURIComponent(ref)}`;
