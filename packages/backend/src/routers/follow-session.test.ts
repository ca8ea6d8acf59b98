import { randomUUID } from "node:crypto";
import type { NewEvent } from "@quillmere/schema/procedures/machine/log.ts";
import type { TailAnswer } from "@quillmere/schema/procedures/terminal.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { captured, said, startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;

beforeAll(async () => {
  home = await startTestBackend();
});

afterAll(() => home.stop());

/** One run: it asks something, is answered unless it still waits, and ends. */
function run(sessionId: string, runId: string, waits: boolean): NewEvent[] {
  const [harness, requestId] = ["codex", `ask of ${runId}`];
  const placement = { kind: "local", host: "mini", pid: 7, supervisorId: "s", cwd: "/" } as const;
  const options = [{ id: "yes", label: "Yes", kind: "allow_once" as const }];
  const begun = [
    captured(home.dana, "quillmere.session.run_started", {
      sessionId,
      runId,
      tier: "local",
      provider: "local-supervisor",
      placement,
      harness,
      leaseTtlMs: 60_000,
    }),
    captured(home.dana, "quillmere.session.permission_requested", {
      sessionId,
      runId,
      harness,
      requestId,
      tool: "shell",
      options,
    }),
  ];
  if (waits) return begun;
  const answer = { sessionId, requestId, optionId: "yes" };
  return [
    ...begun,
    captured(home.dana, "quillmere.session.permission_resolved", answer),
    captured(home.dana, "quillmere.session.run_ended", { sessionId, runId, reason: "stopped" }),
  ];
}

/** What a window holds of one session: a page when it opens, then what is new, then older pages. */
class Follower {
  readonly #sessionId: string;
  readonly known = new Set<string>();
  #cursor: string | null = null;
  #olderCursor: string | null = null;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  /** A window that was closed goes on where it was. */
  async open(): Promise<void> {
    const since = this.#cursor ?? undefined;
    const page = await this.#page({ since });
    if (!since || page.reset) {
      this.known.clear();
      this.#olderCursor = page.olderCursor;
    }
    this.#take(page);
  }

  /** Answers whether anything was new. */
  async poll(): Promise<boolean> {
    const since = this.#cursor;
    const input = { sessionId: this.#sessionId, since };
    this.#take(await home.backend.call("terminal.tail", input, home.dana));
    return this.#cursor !== since;
  }

  /** Answers whether there is more. */
  async loadOlder(): Promise<boolean> {
    if (this.#olderCursor === null) return false;
    const page = await this.#page({ before: this.#olderCursor });
    this.#take(page);
    this.#olderCursor = page.olderCursor;
    return page.olderCursor !== null;
  }

  #page(cursors: { since?: string; before?: string }) {
    const input = { sessionId: this.#sessionId, ...cursors };
    return home.backend.call("terminal.page", input, home.dana);
  }

  #take({ messages, runEvents, cursor }: TailAnswer): void {
    for (const { eventId } of [...messages, ...runEvents]) this.known.add(eventId);
    this.#cursor = cursor ?? this.#cursor;
  }
}

/** The same numbers from 0 to 1 for the same seed. */
function chanceFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

test.each([11, 22, 33, 44])(
  "whoever follows a session ends up with all of it, and knows its run at once (seed %i)",
  async (seed) => {
    const chance = chanceFrom(seed);
    const sessionId = randomUUID();
    const runs = Array.from({ length: 4 }, (_, number) =>
      run(sessionId, `${number}`, number === 3),
    ).flat();
    const standing = runs.slice(-3).map(({ id }) => id);
    const told = runs.flatMap((event) => [
      event,
      ...Array.from({ length: 60 }, () =>
        said(home.dana, sessionId, "Said ".repeat(Math.ceil(chance() * 4000)), "09:01"),
      ),
    ]);
    // Capture brings some events late, with ids older than those that came before them.
    const arriving = told
      .map((event, place) => ({ event, place: place + (chance() < 0.1 ? 150 * chance() : 0) }))
      .toSorted((a, b) => a.place - b.place)
      .map(({ event }) => event);
    const created = captured(home.dana, "quillmere.session.created", { sessionId, title: "Work" });
    await home.backend.call("log.append", { events: [created], from: "runtime" }, home.dana);

    const window = new Follower(sessionId);
    await window.open();
    while (arriving.length > 0) {
      const events = arriving.splice(0, Math.ceil(chance() * 200));
      await home.backend.call("log.append", { events, from: "runtime" }, home.dana);
      const next = chance();
      if (next < 0.5) await window.poll();
      else if (next < 0.7) await window.open();
      else if (next < 0.9) await window.loadOlder();
    }
    const late = new Follower(sessionId);
    await late.open();
    expect([...late.known]).toEqual(expect.arrayContaining(standing));
    for (const follower of [window, late]) {
      while (await follower.poll());
      while (await follower.loadOlder());
      expect([...follower.known].toSorted()).toEqual(told.map(({ id }) => id).toSorted());
    }
  },
);
