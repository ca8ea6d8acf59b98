import { NATIVE_SESSION_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { RuntimeHarness } from "@quillmere/schema/events/runtimes.ts";
import { HARNESS_NAMES, type HarnessTable, isHarnessId } from "@quillmere/schema/harnesses.ts";
import { joinNames } from "@quillmere/schema/words.ts";
import { harnessForAgent } from "./harnesses.ts";

/** The agents whose own program can go on with a fork, in the order of their chooser. */
const FORKS_INTO: HarnessTable<boolean> = {
  "claude-code": true,
  codex: true,
  gemini: true,
  opencode: true,
  cursor: false,
  quillmere: false,
};

export const FORK_INTO_AGENTS = Object.entries(FORKS_INTO).flatMap(([id, takesForks]) =>
  takesForks && isHarnessId(id) ? [{ id, label: HARNESS_NAMES[id] }] : [],
);

const names = FORK_INTO_AGENTS.map(({ label }) => label);
/** Refuses every other agent. */
export const PICK_FORK_AGENT = `Pick ${joinNames(names, "or")} to fork into.`;

interface Machine {
  harnesses: readonly Pick<RuntimeHarness, "id" | "installed" | "signedIn" | "launchable">[];
}

/**
 * The stamp of the agent that goes on with a fork when its person names none: our own where one of
 * their machines can run it, else the one of the source.
 */
export function forkAgent(source: string | null | undefined, machines: readonly Machine[]): string {
  const runsOwn = machines
    .flatMap(({ harnesses }) => harnesses)
    .some(
      ({ id, installed, signedIn, launchable }) =>
        id === "quillmere" && installed && signedIn !== false && launchable !== false,
    );
  const before = runsOwn ? undefined : harnessForAgent(source);
  return before?.agentStamp ?? NATIVE_SESSION_AGENT;
}
