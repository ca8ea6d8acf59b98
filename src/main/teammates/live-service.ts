import { LocalTeamError, localTeamCall } from "@quillmere/api-client/daemon-actions.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { AttentionStatus } from "@quillmere/schema/attention.ts";
import type { TeammateLiveRow, TeammateLiveView } from "@quillmere/schema/bridge/teammates.ts";
import { ORG_ID, UUID } from "@quillmere/schema/ids.ts";
import { TeammatePresence } from "@quillmere/schema/teammate-state.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import { z } from "zod";

const LIST_LIMIT_MS = 8_000;

/** A text of which at most so much is shown. */
const text = (max: number) =>
  z
    .string()
    .min(1)
    .transform((value) => value.slice(0, max));
const textOrNull = (max: number) => text(max).nullable().catch(null);

/** A teammate's session as the daemon heard of it. One that says too little is dropped. */
const HeardRow = z
  .object({
    sessionId: z.string().regex(UUID),
    person: z.object({ id: text(64), name: textOrNull(120) }),
    harness: textOrNull(64),
    title: textOrNull(400),
    repo: textOrNull(200),
    startedAt: text(64),
    lastEventAt: textOrNull(64),
    status: AttentionStatus,
    lastLine: textOrNull(400),
    state: TeammatePresence,
    heardAt: text(64),
  })
  .transform(({ harness, ...row }): TeammateLiveRow => ({ ...row, agent: harness }));
const Heard = z
  .object({
    sessions: understoodList(HeardRow).catch([]),
    joinable: z.boolean().catch(false),
  })
  .catch({ sessions: [], joinable: false });

/** The sessions that run on teammates' computers now. */
export class TeammatesLiveService {
  readonly #env: Environment;

  constructor({ env }: { env: Environment }) {
    this.#env = env;
  }

  /** `workspace` is the Local team in view. Never fails: why there are none stands in the answer. */
  async live(workspace: unknown): Promise<TeammateLiveView> {
    const team = typeof workspace === "string" && ORG_ID.test(workspace) ? workspace : null;
    const none = { sessions: [], joinable: false, off: null, error: null };
    try {
      const options = { env: this.#env, workspace: team, timeoutMs: LIST_LIMIT_MS };
      return { ...none, ...Heard.parse(await localTeamCall("live", {}, options)) };
    } catch (error) {
      const sentence = sentenceOf(error) || "The Quillmere Local daemon did not answer.";
      const isOff = error instanceof LocalTeamError && error.code === "off";
      return isOff ? { ...none, off: sentence } : { ...none, error: sentence };
    }
  }
}
