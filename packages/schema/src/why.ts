import { z } from "zod";

const TARGET_MAX = 512;
const SHA = /^[0-9a-f]{7,40}$/i;
const NUMBER = "[1-9]\\d{0,8}";
const PULL_REQUEST = new RegExp(`^#${NUMBER}$`);
const PULL_REQUEST_URL = new RegExp(
  `^https?://(?:www\\.)?github\\.com/[\\w.-]+/[\\w.-]+/pull/${NUMBER}(?:[/?#]\\S*)?$`,
);

/** What a lookup was about, as the command-line tool read it. */
export type WhyTarget =
  | { kind: "commit"; rev: string }
  | { kind: "line"; file: string; line: number }
  | { kind: "pr"; number: number };

export interface WhyCommit {
  sha: string;
  subject: string;
  authorName: string;
  committedAt?: string | null;
  /** The sessions behind this commit; the window reads only whether there are any. */
  sessions: unknown[];
}

export interface WhySession {
  sessionId: string;
  /** "unpublished": nobody but its owner can open it. */
  state: "yours" | "teammate" | "unpublished";
  title?: string | null;
  agent?: string | null;
  /** The teammate's name and id. */
  by?: string | null;
  owner?: string | null;
  /** The commit that the session stands behind. */
  atCommit: string;
  committedAt?: string | null;
}

/** The sessions behind a commit, a line or a pull request. The first commit heads the page. */
export interface WhyAnswer {
  v: 1;
  /** The repository folder that the answer was read in. */
  root: string;
  target: WhyTarget;
  /** "host/owner/name". */
  repo?: string | null;
  prTitle?: string | null;
  lineText: string | null;
  commits: WhyCommit[];
  /** Opening and forking name a session by its place here, counted from 1. */
  sessions: WhySession[];
  notes: {
    /** Why a commit has no session. */
    noHook?: string | null;
    /** By session id: why it cannot be opened here. */
    sessions?: Record<string, string>;
  };
  teammatesNote?: string | null;
}

/** One session of an answer, opened at the moment of its commit. */
export interface WhyOpenAnswer {
  v: 1;
  session: unknown;
  messages: unknown[];
  atEventId?: string | null;
}

/** A new session of the person's own that carries another one's conversation. */
export interface ForkedSession {
  from: string;
  intoSessionId: string;
  messageCount: number;
}

const AnswerForm = z.object({
  v: z.literal(1),
  sessions: z.array(z.unknown()),
  commits: z.array(z.unknown()),
  notes: z.unknown().refine(Boolean),
});

const OpenAnswerForm = z.object({
  v: z.literal(1),
  session: z.unknown().refine(Boolean),
  messages: z.array(z.unknown()),
});

/** Whether a value may go to the command-line tool as a commit, a file line or a pull request. */
export function isWhyTarget(value: unknown): value is string {
  if (typeof value !== "string" || value.length > TARGET_MAX) return false;
  const target = value.trim();
  return target !== "" && !target.startsWith("-") && !hasControlCharacter(value);
}

/**
 * The target that a typed query names, or null. A sha needs a digit: "defaced" is a word.
 */
export function whyQueryOf(query: string): string | null {
  const target = query.trim();
  const isTarget =
    (SHA.test(target) && /\d/.test(target)) ||
    PULL_REQUEST.test(target) ||
    PULL_REQUEST_URL.test(target);
  return isTarget ? target : null;
}

/** Whether the tool answered in the form that this version reads. The rest passes as it came. */
export function isWhyAnswer(answer: unknown): answer is WhyAnswer {
  return AnswerForm.safeParse(answer).success;
}

export function isWhyOpenAnswer(answer: unknown): answer is WhyOpenAnswer {
  return OpenAnswerForm.safeParse(answer).success;
}

function hasControlCharacter(text: string): boolean {
  return [...text].some((character) => character < " " || character === "\u007f");
}
