import type { CloudCosts, CloudRuns, CloudWorkspace } from "@quillmere/backend/runs/cloud-runs.ts";

/** What is told of a workspace's cloud sessions. */
export interface CloudFacts extends Partial<Omit<CloudWorkspace, "costs">> {
  costs?: CloudCosts;
}

/** The runtime of cloud sessions. It runs none: what they cost and may do is what somebody says here. */
export class ScriptedCloud {
  readonly #facts = new Map<string, CloudFacts>();

  tell(workspaceId: string, facts: CloudFacts): void {
    this.#facts.set(workspaceId, facts);
  }

  readonly runs: CloudRuns = ({ workspaceId }) => {
    const facts = this.#facts.get(workspaceId);
    if (!facts) return undefined;
    const { costs = { usd: 0, sandboxHours: 0 }, ...terms } = facts;
    return {
      platformWorkspace: false,
      claudeCodeOnPlatformKey: false,
      ...terms,
      costs: async () => costs,
    };
  };
}
