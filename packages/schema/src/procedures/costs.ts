import { NoInput, query } from "./procedure.ts";

/** A month's calls of one model. */
export interface ModelUsageRow {
  provider: string;
  model?: string;
  calls: number;
  inputTokens: number;
  cacheWriteTokens: number;
  cacheReadTokens: number;
  outputTokens: number;
  usd?: number;
  /** Calls of a model without a listed price. */
  unpricedCalls: number;
}

/** What a hosted workspace used in one month, against its caps. Caps of null are none. */
export interface WorkspaceCost {
  /** "2026-03", by the clock of UTC. */
  month: string;
  /** Whether the caps are known: "off" where there are no cloud sessions. */
  guards: "live" | "unavailable" | "off";
  compute: { usd?: number; countedUsd?: number; capUsd: number | null; sandboxHours: number };
  tokens: {
    countedUsd?: number;
    capUsd: number | null;
    unpricedCalls: number;
    /** On Quillmere's key, and on the workspace's own. */
    ours: ModelUsageRow[];
    ownKey: ModelUsageRow[];
  };
}

export const costProcedures = {
  "costs.workspace": query(NoInput).answers<WorkspaceCost>(),
};
