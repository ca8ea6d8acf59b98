import { CaptureHarness } from "./agent-launch.ts";

/** The stamp of a session whose agent loop the product runs itself. */
export const NATIVE_SESSION_AGENT = "claude-agent-sdk";

/** The stamp of conversations with the assistant. */
export const ASSISTANT_AGENT = "wendrel";

/** Ends the stamp of a session that the product started on another maker's harness. */
export const LAUNCHED_AGENT_SUFFIX = "@quillmere";

const STAMP_BY_CAPTURE_NAME = new Map<string, string>(
  Object.entries(CaptureHarness.enum).map(([id, name]) => [name, id]),
);

export function launchedAgentStamp(harness: string): string {
  return `${harness}${LAUNCHED_AGENT_SUFFIX}`;
}

/** The harness behind a stamp as our own code writes it. Code that acts per harness keys on this. */
export function harnessOfAgent(agent: string | null | undefined): string | undefined {
  if (!agent) return undefined;
  return agent.endsWith(LAUNCHED_AGENT_SUFFIX)
    ? agent.slice(0, -LAUNCHED_AGENT_SUFFIX.length)
    : agent;
}

/** The harness behind a stamp from any source: white space and the suffix's case don't matter. */
export function harnessOf(agent: string | null | undefined): string | null {
  const stamp = agent?.trim() ?? "";
  const start = stamp.length - LAUNCHED_AGENT_SUFFIX.length;
  const isLaunched = start >= 0 && stamp.slice(start).toLowerCase() === LAUNCHED_AGENT_SUFFIX;
  return (isLaunched ? stamp.slice(0, start) : stamp) || null;
}

/** The key of tables that hold one entry for each harness; "" without a stamp. */
export function harnessKey(agent: string | null | undefined): string {
  return harnessOf(agent)?.toLowerCase() ?? "";
}

/** What sessions are stamped with when the capture layer (or a team policy) says `name`. */
export function stampOfCaptureName(name: string): string {
  return STAMP_BY_CAPTURE_NAME.get(name) ?? name;
}
