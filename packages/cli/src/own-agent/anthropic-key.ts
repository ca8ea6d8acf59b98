import type { Environment } from "@quillmere/computer/environment.ts";
import { readKeptKey, readSecretOf } from "@quillmere/daemon/model/kept-key.ts";
import { accessWith, MAKERS, type ModelAccess } from "@quillmere/daemon/model/model-access.ts";

const { variable } = MAKERS.anthropic;

/** Whether the person gave Quillmere a key for Anthropic's models. Asks no keystore for it. */
export function hasAnthropicKey(env: Environment): boolean {
  return Boolean(env[variable]?.trim()) || readKeptKey(env)?.provider === "anthropic";
}

/** The person's key for Anthropic's models. A keystore that is asked for it holds up the thread. */
export function readAnthropicKey(env: Environment): ModelAccess | undefined {
  const kept = readKeptKey(env);
  const saved = () => (kept?.provider === "anthropic" ? readSecretOf(kept, env) : undefined);
  const key = env[variable]?.trim() || saved();
  return key ? accessWith("anthropic", key, env) : undefined;
}
