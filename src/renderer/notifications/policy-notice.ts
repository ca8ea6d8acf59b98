import type { SessionNotice, SessionNoticeKind } from "@quillmere/ui/sessions/session-notices.ts";

type InboxNoticeKind = "mention" | "assignment";

/** One piece of news for the person. */
export interface PolicyNotice {
  kind: SessionNoticeKind | InboxNoticeKind;
  title: string;
  body: string;
  /** The in-app path that a click opens. */
  href: string;
  /** News with the same tag replaces what was shown before. */
  tag: string;
  /** Only where it is about one session. */
  sessionId?: string;
  /** Told after a click. */
  onOpened?: () => void;
}

type NoticeKind = PolicyNotice["kind"];

export const isFromInbox = ({ kind }: Pick<PolicyNotice, "kind">): boolean =>
  kind === "mention" || kind === "assignment";

/** Whether a person waits for the answer, or a question does. */
export const needsPerson = (notice: Pick<PolicyNotice, "kind">): boolean =>
  notice.kind === "needs-input" || isFromInbox(notice);

export function fromSessionNotice({ kind, sessionId, title, body }: SessionNotice): PolicyNotice {
  const href = `/sessions/${sessionId}`;
  return { kind, title, body, href, tag: `${kind}:${sessionId}`, sessionId };
}

const MAX_NAMED = 3;

/** What is shown of news that came together: one note for the sessions, one for the Inbox. */
export function coalesce(notices: readonly PolicyNotice[]): PolicyNotice[] {
  const ofSessions = notices.filter((notice) => !isFromInbox(notice));
  const ofInbox = notices.filter(isFromInbox);
  return [
    ...burst(ofSessions, {
      kind: ofSessions.some(({ kind }) => kind === "needs-input") ? "needs-input" : undefined,
      title: digestTitle(ofSessions),
      href: "/",
      tag: "sessions:burst",
    }),
    ...burst(ofInbox, {
      title: `${ofInbox.length} new in your Inbox`,
      href: "/inbox",
      tag: "inbox:burst",
    }),
  ];
}

function burst(
  notices: readonly PolicyNotice[],
  { kind, ...words }: Pick<PolicyNotice, "title" | "href" | "tag"> & { kind?: NoticeKind },
): readonly PolicyNotice[] {
  const [first] = notices;
  if (!first || notices.length === 1) return notices;
  const named = notices.slice(0, MAX_NAMED).map(({ title }) => title);
  const rest = notices.length - named.length;
  const body = `${named.join(", ")}${rest > 0 ? `, and ${rest} more` : ""}`;
  return [{ kind: kind ?? first.kind, ...words, body }];
}

const DIGEST_WORDS: readonly [NoticeKind, (count: number) => string][] = [
  ["pr-ready", (count) => (count === 1 ? "1 PR ready" : `${count} PRs ready`)],
  ["finished", (count) => `${count} finished with a PR`],
  ["needs-input", (count) => (count === 1 ? "1 needs you" : `${count} need you`)],
  ["stuck", (count) => `${count} stuck`],
  ["failed", (count) => `${count} failed`],
];

/** "1 PR ready, 2 failed" */
function digestTitle(notices: readonly PolicyNotice[]): string {
  const count = (kind: NoticeKind) => notices.filter((notice) => notice.kind === kind).length;
  if (count("needs-input") === notices.length) return `${notices.length} sessions need you`;
  return DIGEST_WORDS.filter(([kind]) => count(kind) > 0)
    .map(([kind, words]) => words(count(kind)))
    .join(", ");
}
