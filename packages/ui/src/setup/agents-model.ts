import type { DetectedHarness } from "@quillmere/schema/bridge/machine.ts";
import { joinNames } from "@quillmere/schema/words.ts";
import { agentSaves, BUILT_IN_AGENT } from "../settings/harness-words.ts";
import { anyAgentReady } from "./choices.ts";

/** Where to get the agents that people start with. */
export const AGENT_LINKS: ReadonlyMap<string, { name: string; url: string }> = new Map([
  ["claude-code", { name: "Claude Code", url: "https://claude.com/product/claude-code" }],
  ["codex", { name: "Codex", url: "https://openai.com/codex" }],
  ["opencode", { name: "OpenCode", url: "https://opencode.ai" }],
]);

const isHere = (harness: DetectedHarness) => harness.installed || agentSaves(harness);

/** The agents that people start with, and any other that is here already. */
export const offeredAgents = (harnesses: readonly DetectedHarness[] = []): DetectedHarness[] =>
  harnesses.filter(
    (harness) => harness.id !== BUILT_IN_AGENT && (AGENT_LINKS.has(harness.id) || isHere(harness)),
  );

/** What the step is about, by how far the agents here are. */
export function agentsHeading(
  harnesses: readonly DetectedHarness[] | undefined,
  computer: string,
): { title: string; lead: string } {
  const agents = offeredAgents(harnesses);
  if (anyAgentReady(harnesses)) {
    return { title: "Your agents", lead: "Quillmere saves sessions from these." };
  }
  if (!agents.some(isHere)) {
    const listed = agents.filter(({ id }) => AGENT_LINKS.has(id)).map(({ label }) => label);
    const names = listed.length > 0 ? listed : [...AGENT_LINKS.values()].map(({ name }) => name);
    return {
      title: `No agents on this ${computer} yet`,
      lead: `Quillmere saves the sessions you run in ${joinNames(names, "or")}. Install one with its link below and sign in to it, and it shows up here on its own.`,
    };
  }
  const signedOut = agents.find((agent) => agent.installed && !agentSaves(agent));
  return {
    title: "Sign in to your agent",
    lead: `Quillmere saves sessions from the agents here. ${signedOut?.label ?? "Your agent"} needs a sign-in first.`,
  };
}
