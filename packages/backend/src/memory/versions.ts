import type { StrategyRef } from "@quillmere/schema/memory-claims.ts";
import type { MemorySetup } from "@quillmere/schema/procedures/memory.ts";

export const SUMMARY = "summary@1";
export const DETAILED = "detailed@1";

/** The ways to write notes from a session, by their keys. */
export const MEMORY_VERSIONS = {
  [SUMMARY]: { label: "Session summaries", strategy: { name: "summary", version: 1 } },
  [DETAILED]: { label: "Detailed notes", strategy: { name: "detailed", version: 1 } },
} as const satisfies Record<string, { label: string; strategy: StrategyRef }>;
export type VersionKey = keyof typeof MEMORY_VERSIONS;
export const VERSION_KEYS = [SUMMARY, DETAILED] as const;

export const MEMORY_SETUPS: MemorySetup[] = [
  {
    id: "off",
    label: "Off",
    description: "Recall searches what was said and remembered. No notes are written.",
    active: null,
    shadow: null,
    recommended: false,
  },
  {
    id: "summary",
    label: "Summary",
    description: "Short notes on what a session found, decided and ruled out.",
    active: SUMMARY,
    shadow: null,
    recommended: true,
  },
  {
    id: "summary-with-trial",
    label: "Summary, with trial",
    description: "Summaries for everyone, and detailed notes beside them to compare later.",
    active: SUMMARY,
    shadow: DETAILED,
    recommended: false,
  },
  {
    id: "detailed",
    label: "Detailed",
    description: "Many notes from each session: also facts, procedures, owners and promises.",
    active: DETAILED,
    shadow: null,
    recommended: false,
  },
];

export function isVersion(key: string | null): key is VersionKey {
  return key !== null && Object.hasOwn(MEMORY_VERSIONS, key);
}
