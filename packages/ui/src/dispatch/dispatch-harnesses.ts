import type { HarnessModelOption } from "@quillmere/schema/events/runtimes.ts";
import type { HarnessTable } from "@quillmere/schema/harnesses.ts";
import { CLAUDE_MODELS, GEMINI_MODELS } from "@quillmere/schema/models.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";

/** A harness on which a new run can be started. */
export interface DispatchHarness {
  id: string;
  name: string;
  /** The stamp of its sessions, which has its mark. */
  agent: string;
  /** The maker's page on how to set it up. */
  installUrl?: string;
  models: readonly HarnessModelOption[];
}

type Offer = Partial<Pick<DispatchHarness, "installUrl" | "models">>;

/** In the order of every agent chooser. */
const OFFERS: HarnessTable<Offer> = {
  "claude-code": {
    installUrl: "https://docs.claude.com/en/docs/claude-code/setup",
    models: CLAUDE_MODELS,
  },
  codex: { installUrl: "https://developers.openai.com/codex/cli" },
  opencode: { installUrl: "https://opencode.ai/docs" },
  quillmere: { models: CLAUDE_MODELS },
  gemini: { installUrl: "https://github.com/google-gemini/gemini-cli", models: GEMINI_MODELS },
  cursor: { installUrl: "https://docs.cursor.com/en/cli/overview" },
};

export const DISPATCH_HARNESSES: readonly DispatchHarness[] = Object.entries(OFFERS).flatMap(
  ([id, { installUrl, models = [] }]) => {
    const harness = harnessById(id);
    if (!harness) return [];
    return [{ id, name: harness.label, agent: harness.agentStamp, installUrl, models }];
  },
);

/** By id, the names of harnesses that a machine may have and that cannot be started yet. */
export const PLANNED_HARNESSES: ReadonlyMap<string, string> = new Map();

export const dispatchHarness = (id: string | undefined): DispatchHarness | undefined =>
  DISPATCH_HARNESSES.find((harness) => harness.id === id);
