import { z } from "zod";

/** The harnesses whose sessions are captured, as the capture layer names them. */
export const CaptureHarness = z.enum(["claude-code", "codex", "gemini-cli", "cursor", "opencode"]);
export type CaptureHarness = z.infer<typeof CaptureHarness>;

/** How to start an agent's program. `env` comes on top of what the background process has. */
export const LaunchCommand = z.object({
  env: z.record(z.string(), z.string()),
  /** A name on the search path, or a path. */
  bin: z.string().min(1),
  /** They come before our own. */
  args: z.array(z.string()),
});
export type LaunchCommand = z.infer<typeof LaunchCommand>;
