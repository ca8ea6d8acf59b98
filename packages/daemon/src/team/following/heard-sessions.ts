import type { TeamActions } from "@quillmere/api-client/daemon-actions.ts";
import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import { UUID } from "@quillmere/schema/ids.ts";
import type { ToldSession } from "../hosting/own-sessions.ts";
import type { TeamDevice } from "../relay/team-relay.ts";

type HeardSession = TeamActions["live"]["result"]["sessions"][number];

/** Sessions of a computer that went away are still shown for so long. */
const REMEMBERED_MS = 12 * 60 * 60 * 1000;

const LONGEST_HOLD_MS = 60 * 60 * 1000;

const ORDER: HeardSession["state"][] = ["live", "offline", "ended"];

interface Heard {
  device: TeamDevice;
  presence: AttentionPresence;
  at: number;
  isThere: boolean;
}

/** What teammates' computers told of their sessions. Kept in memory only. */
export class HeardSessions {
  readonly #now: () => number;
  /** By device. */
  readonly #heard = new Map<string, Heard>();

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Whose sessions they are is told by the computer's registered key, not by its words. */
  hear(device: TeamDevice, told: AttentionPresence): void {
    const person = { id: device.principalId, name: device.name };
    const sessions = told.sessions.map((session) => ({
      ...session,
      person: { ...person, mine: false },
    }));
    const presence = { ...told, person, sessions };
    this.#heard.set(device.id, { device, presence, at: this.#now(), isThere: true });
  }

  /** Silence is no ending. */
  lose(deviceId: string): void {
    const heard = this.#heard.get(deviceId);
    if (heard) this.#heard.set(deviceId, { ...heard, isThere: false });
  }

  /** Live ones first, then those of computers that are away, then those that have just ended. */
  rows(): HeardSession[] {
    const now = this.#now();
    for (const [id, { at, isThere }] of this.#heard) {
      if (!isThere && now - at > REMEMBERED_MS) this.#heard.delete(id);
    }
    const rows = [...this.#heard.values()].flatMap((heard) =>
      heard.presence.sessions.flatMap((session) => rowOf(heard, session, now) ?? []),
    );
    return rows.toSorted(
      (a, b) =>
        ORDER.indexOf(a.state) - ORDER.indexOf(b.state) ||
        (b.lastEventAt ?? b.startedAt).localeCompare(a.lastEventAt ?? a.startedAt),
    );
  }

  /** What holds now, for the queue of what needs attention. */
  told(): AttentionPresence[] {
    const present = [...this.#heard.values()].filter(({ isThere }) => isThere);
    return present.map(({ presence, at }) => ({
      ...presence,
      expiresAt: new Date(at + holdsMs(presence)).toISOString(),
      // Finished work without a change asks for nobody's attention.
      sessions: presence.sessions.filter(
        ({ status, files }) => status !== "finished" || files.count > 0,
      ),
    }));
  }

  /** Which computer runs a session. */
  deviceOf(sessionId: string, principalId: string): string | undefined {
    const runsIt = ({ device, presence }: Heard) =>
      device.principalId === principalId &&
      presence.sessions.some(
        (session) => session.sessionId === sessionId && session.open !== false,
      );
    return [...this.#heard.values()].find(runsIt)?.device.id;
  }
}

function rowOf(heard: Heard, session: ToldSession, now: number): HeardSession | undefined {
  const state = stateOf(heard, session, now);
  if (!state || !UUID.test(session.sessionId)) return undefined;
  const { sessionId, harness, title, repo, startedAt, lastEventAt, status, lastLine } = session;
  const { principalId, name } = heard.device;
  return {
    sessionId,
    person: { id: principalId, name },
    harness,
    title,
    repo,
    startedAt,
    lastEventAt,
    status,
    lastLine,
    state,
    heardAt: new Date(heard.at).toISOString(),
  };
}

function stateOf(
  { isThere, presence, at }: Heard,
  { open, status }: ToldSession,
  now: number,
): HeardSession["state"] | undefined {
  if (status === "finished" || status === "failed") return "ended";
  if (!(open ?? (status === "running" || status === "needs_input"))) return undefined;
  return isThere && now - at < holdsMs(presence) ? "live" : "offline";
}

/** From when it was heard: the other computer's clock may be wrong, and its times no times. */
function holdsMs({ at, expiresAt }: AttentionPresence): number {
  return Math.min(Date.parse(expiresAt) - Date.parse(at) || 0, LONGEST_HOLD_MS);
}
