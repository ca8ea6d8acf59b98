import type { Environment } from "@quillmere/computer/environment.ts";

/**
 * What would bill a key, or take an agent's questions elsewhere. All of it goes at once: an address that
 * stays behind alone would be sent the plan's own token.
 */
const ELSEWHERE =
  /^(?:ANTHROPIC|OPENAI)_|^(?:CLAUDE|CODEX)_.*(?:API_KEY|TOKEN|URL|AUTH|HEADER|GATEWAY|_USE_)/i;

/** The surroundings in which an agent has nothing but the plan that its person signed in to. */
export function planEnvironment(env: Environment): Environment {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !ELSEWHERE.test(name)));
}
