import { RELEASE, VERSION } from "@quillmere/api-client/release.ts";
import { noteActiveToday } from "@quillmere/api-client/usage/active-ping.ts";
import { countUsage } from "@quillmere/api-client/usage/counts.ts";
import { localDay } from "@quillmere/api-client/usage/days.ts";
import type { CaptureLog } from "@quillmere/capture/capture-log.ts";
import type { Environment } from "@quillmere/computer/environment.ts";

/** Counts, anonymously and in releases only, how many sessions are saved each day. */
export class SavedSessions {
  readonly #env: Environment;
  readonly #now: () => number;
  #day = "";
  readonly #counted = new Set<string>();

  constructor(env: Environment, now: () => number = Date.now) {
    this.#env = env;
    this.#now = now;
  }

  /** The given logs, which now count what is written into them. */
  heard(logs: CaptureLog[]): CaptureLog[] {
    if (!RELEASE) return logs;
    return logs.map((log) => ({
      ...log,
      append: async (events) => {
        const answer = await log.append(events);
        for (const { securable, source } of events) this.#count(securable.id, source);
        return answer;
      },
    }));
  }

  #count(session: string, agent: string): void {
    const today = localDay(this.#now());
    if (today !== this.#day) {
      this.#day = today;
      this.#counted.clear();
    }
    if (this.#counted.has(session)) return;
    this.#counted.add(session);
    countUsage("session", { key: session, env: this.#env, now: this.#now });
    void noteToolUse("capture", this.#env, agent);
  }
}

/** Tells once a day that a release of the tool was used. */
export async function noteToolUse(
  source: "capture" | "tui",
  env: Environment,
  agent?: string,
): Promise<void> {
  if (!RELEASE) return;
  await noteActiveToday({
    env,
    source,
    client: "cli",
    version: VERSION,
    internalBuild: !RELEASE.workflow,
    agent,
  });
}
