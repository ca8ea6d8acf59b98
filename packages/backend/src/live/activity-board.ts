import {
  ACTIVITY_DRAFT_MAX,
  type ActivityAppend,
  type ActivityDraft,
  type ActivityFrame,
  type ActivityPost,
  type AgentActivityStatus,
} from "@quillmere/schema/activity.ts";

interface Activity {
  status: AgentActivityStatus | null;
  draft: ActivityDraft | null;
}

type Listener = (frame: ActivityFrame) => void;

/** Sessions remembered; the one that was quiet for longest goes first. */
const SESSIONS_KEPT = 2000;

/** What every agent does at this moment. It lives in memory only: the log has what came of it. */
export class ActivityBoard {
  readonly #activities = new Map<string, Activity>();
  readonly #listeners = new Map<string, Set<Listener>>();

  statusOf(sessionId: string): AgentActivityStatus | null {
    return this.#activities.get(sessionId)?.status ?? null;
  }

  /** Takes a source's word; `resend` asks it for the whole draft, since its text does not fit ours. */
  post({ sessionId, status, append, clearDraft }: ActivityPost): { resend: boolean } {
    const known = clearDraft ? null : (this.#activities.get(sessionId)?.draft ?? null);
    const draft = append ? withAppended(known, append) : known;
    const resend = draft === undefined;
    this.#save(sessionId, { status, draft: draft ?? known });
    const isCut = draft?.text.length === ACTIVITY_DRAFT_MAX;
    const sendsText = append !== undefined && !resend && !isCut;
    this.#tell(sessionId, {
      status,
      ...(sendsText && { append }),
      ...((isCut || clearDraft) && { draft: draft ?? null }),
    });
    return { resend };
  }

  /** The agent is gone. */
  clear(sessionId: string): void {
    if (this.#activities.delete(sessionId)) this.#tell(sessionId, { status: null });
  }

  /** Hands over the whole state at once, then every change; answers how to stop. */
  subscribe(sessionId: string, listener: Listener): () => void {
    const listeners = this.#listeners.get(sessionId) ?? new Set();
    this.#listeners.set(sessionId, listeners.add(listener));
    const { status = null, draft = null } = this.#activities.get(sessionId) ?? {};
    listener({ status, draft });
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0) this.#listeners.delete(sessionId);
    };
  }

  #save(sessionId: string, activity: Activity): void {
    this.#activities.delete(sessionId);
    this.#activities.set(sessionId, activity);
    const [oldest] = this.#activities.keys();
    if (this.#activities.size > SESSIONS_KEPT && oldest) this.#activities.delete(oldest);
  }

  #tell(sessionId: string, frame: ActivityFrame): void {
    for (const listener of this.#listeners.get(sessionId) ?? []) listener(frame);
  }
}

/** The draft with text added, of a long one the end; nothing when the text does not fit on. */
function withAppended(
  draft: ActivityDraft | null,
  { partId, from, text }: ActivityAppend,
): ActivityDraft | undefined {
  if (from === 0) return { partId, text };
  if (draft?.partId !== partId || draft.text.length !== from) return undefined;
  return { partId, text: (draft.text + text).slice(-ACTIVITY_DRAFT_MAX) };
}
