import type { DetectedHarness } from "@quillmere/schema/bridge/machine.ts";

/** Ships inside the app: nobody installs it or signs in to it. */
export const BUILT_IN_AGENT = "quillmere";

/** Its sessions are saved here. An older tool does not say so, but that the agent is ready. */
export const agentSaves = ({ ready, saves }: DetectedHarness): boolean => ready || saves === true;

export const needsSignIn = ({ missing }: DetectedHarness): boolean =>
  missing?.startsWith("Not signed in") ?? false;

/** Where an agent of this computer stands. It never says what to type in a terminal. */
export function harnessLine(harness: DetectedHarness): string {
  const { id, ready, installed, saves, app } = harness;
  if (ready) return "Ready";
  if (id === BUILT_IN_AGENT) {
    return "Built in. Runs once Claude Code is signed in or an Anthropic key is set";
  }
  if (saves && (!installed || needsSignIn(harness))) {
    return app
      ? `${app.name} app found. Quillmere saves its sessions`
      : "Sessions found here. Quillmere saves them";
  }
  if (!installed) return "Not installed";
  if (needsSignIn(harness)) return "Installed, not signed in";
  return "Installed, Quillmere does not start it yet";
}

/** A person's own folder is written "~". */
export const harnessPlace = ({ path }: DetectedHarness): string | undefined =>
  path?.replace(/^\/(?:Users|home)\/[^/]+\//, "~/");
