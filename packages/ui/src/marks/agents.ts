import type { LogoName } from "@quillmere/brand/logos.ts";
import { harnessOf } from "@quillmere/schema/agent-stamp.ts";

export interface AgentIdentity {
  name: string;
  /** A tool's logo, the product's own mark or the assistant's glyph; left out: a robot. */
  icon?: LogoName | "quillmere" | "wendrel";
  /** What the mark is tinted with. */
  color: string;
}

const INK = "var(--ink)";
const INK_2 = "var(--ink-2)";

const AGENTS = new Map<string, AgentIdentity>([
  ["claude-agent-sdk", { name: "Quillmere", icon: "quillmere", color: INK }],
  ["wendrel", { name: "Wendrel", icon: "wendrel", color: INK }],
  ["claude-code", { name: "Claude Code", icon: "claude", color: "#d97757" }],
  ["claude", { name: "Claude", icon: "claude", color: "#d97757" }],
  ["claude-ai", { name: "Claude.ai", icon: "claude", color: "#d97757" }],
  ["codex", { name: "Codex", icon: "openai", color: INK }],
  ["chatgpt", { name: "ChatGPT", icon: "openai", color: INK }],
  ["cursor", { name: "Cursor", icon: "cursor", color: INK }],
  ["gemini", { name: "Gemini", icon: "gemini", color: "#5ea1f7" }],
  ["copilot", { name: "Copilot", icon: "copilot", color: INK }],
  ["opencode", { name: "OpenCode", icon: "opencode", color: INK }],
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
