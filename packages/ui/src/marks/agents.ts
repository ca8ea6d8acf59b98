import type { LogoName } from "@quillmere/brand/logos.ts";
import { ASSISTANT_AGENT, harnessOf, NATIVE_SESSION_AGENT } from "@quillmere/schema/agent-stamp.ts";
import type { HarnessTable } from "@quillmere/schema/harnesses.ts";

export interface AgentIdentity {
  name: string;
  /** A tool's logo, the product's own mark or the assistant's glyph; left out: a robot. */
  icon?: LogoName | "quillmere" | "wendrel";
  /** What the mark is tinted with. */
  color: string;
}

const INK = "var(--ink)";
const INK_2 = "var(--ink-2)";

const HARNESSES: HarnessTable<AgentIdentity> = {
  "claude-code": { name: "Claude Code", icon: "claude", color: "#d97757" },
  quillmere: { name: "Quillmere", icon: "quillmere", color: INK },
  codex: { name: "Codex", icon: "openai", color: INK },
  cursor: { name: "Cursor", icon: "cursor", color: INK },
  gemini: { name: "Gemini", icon: "gemini", color: "#5ea1f7" },
  opencode: { name: "OpenCode", icon: "opencode", color: INK },
};

const AGENTS = new Map<string, AgentIdentity>([
  ...Object.entries(HARNESSES),
  [NATIVE_SESSION_AGENT, HARNESSES.quillmere],
  [ASSISTANT_AGENT, { name: "Wendrel", icon: "wendrel", color: INK }],
  ["claude", { name: "Claude", icon: "claude", color: "#d97757" }],
  ["claude-ai", { name: "Claude.ai", icon: "claude", color: "#d97757" }],
  ["chatgpt", { name: "ChatGPT", icon: "openai", color: INK }],
  ["copilot", { name: "Copilot", icon: "copilot", color: INK }],
]);

const UNKNOWN: AgentIdentity = { name: "Agent", color: INK_2 };

/** Who an agent stamp names. Its leading letters decide where the whole stamp is not known. */
export function agentIdentity(stamp: string | null | undefined): AgentIdentity {
  const harness = harnessOf(stamp);
  if (!harness) return UNKNOWN;
  const key = harness.toLowerCase();
  const letters = /^[a-z]*/.exec(key)?.[0] ?? "";
  return AGENTS.get(key) ?? AGENTS.get(letters) ?? { ...UNKNOWN, name: harness };
}
