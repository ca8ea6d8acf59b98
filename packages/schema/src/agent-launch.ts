import { z } from "zod";
import type { MakersHarnessId } from "./harnesses.ts";

/** What team policies and usage counts call the agents whose sessions are captured. */
const CAPTURE_NAMES = {
  "claude-code": "claude-code",
  codex: "codex",
  gemini: "gemini-cli",
  cursor: "cursor",
  opencode: "opencode",
} as const satisfies Record<MakersHarnessId, string>;

export const CaptureHarness = z.enum(CAPTURE_NAMES);
export type CaptureHarness = z.infer<typeof CaptureHarness>;

/** How to start an agent's program. `env` comes on top of what the background process has. */
export const LaunchCommand = z.object({
  env: z.record(z.string(), z.string()),
  /** A name on the search path, or a path. */
  bin: z.string().min(1),
  /** The maker's own arguments; ours come behind them. */
  args: z.array(z.string()),
});
export type LaunchCommand = z.infer<typeof LaunchCommand>;
