import { slowerAtRest } from "../live/rest.ts";
import { useScreenData } from "../live/use-screen-data.tsx";
import { useInboxSeen } from "./inbox-seen.ts";

const POLL_MS = 60_000;
const LONGEST_MS = 600_000;
const GIVE_UP_MS = 20_000;

/** Reads that fail become rarer, and a page that nobody sees reads nothing. */
const unreadPace = slowerAtRest<unknown>(({ failures }, attention) =>
  attention === "hidden" ? undefined : Math.min(POLL_MS * 2 ** failures, LONGEST_MS),
);

/** How many rows the person has not opened yet; nothing while that is not known, never zero instead. */
export function useInboxUnread(read: () => Promise<{ unread: number }>): number | undefined {
  const { data, reading, reload } = useScreenData(() => inTime(read()), "inbox-unread", {
    pace: unreadPace,
  });
  useInboxSeen(reload);
  const isKnown = reading.error === undefined || reading.error instanceof NoAnswer;
  return isKnown ? data?.unread : undefined;
}

/** It says nothing about the count: the last one stays. */
class NoAnswer extends Error {}

/** A read that hangs must not keep the next one waiting. */
async function inTime<Answer>(read: Promise<Answer>): Promise<Answer> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new NoAnswer("No answer came in time.")), GIVE_UP_MS);
  try {
    return await Promise.race([read, late.promise]);
  } finally {
    clearTimeout(timer);
  }
}
