import { type ChildProcess, spawn } from "node:child_process";
import type { Environment } from "@quillmere/computer/environment.ts";
import { programStart } from "@quillmere/computer/programs/program-start.ts";
import type { ActionResult } from "../../shared/channels.ts";
import { endWithApp } from "../quit/leftovers.ts";

/** The agents whose own login opens the browser and needs no terminal. */
const SIGN_IN = new Map([
  ["claude-code", { program: "claude", args: ["auth", "login"] }],
  ["codex", { program: "codex", args: ["login"] }],
]);

const NOT_STARTED = "That agent could not be started. Try again.";
const refused = (message: string) => ({ ok: false, message }) as const;

/** Runs an agent's login to its end. `path` is where the agent was found. Never rejects. */
export function harnessSignIn(
  harness: string,
  { env, path, timeoutMs = 300_000 }: { env: Environment; path?: string; timeoutMs?: number },
): Promise<ActionResult> {
  const login = SIGN_IN.get(harness);
  if (!login) return Promise.resolve(refused("This agent signs in on its own screen."));
  const child = startLogin(path ?? login.program, login.args, env);
  if (!child) return Promise.resolve(refused(NOT_STARTED));
  return new Promise((resolve) => {
    endWithApp(child);
    const timer = setTimeout(() => {
      resolve(refused("Signing in took too long. Try again."));
      child.kill();
    }, timeoutMs).unref();
    child.on("error", () => {
      clearTimeout(timer);
      resolve(refused(NOT_STARTED));
    });
    child.on("exit", (status) => {
      clearTimeout(timer);
      resolve(status === 0 ? { ok: true } : refused("Signing in did not finish. Try again."));
    });
  });
}

function startLogin(
  path: string,
  words: readonly string[],
  env: Environment,
): ChildProcess | undefined {
  try {
    const { program, args } = programStart(path, words, env);
    return spawn(program, args, { env, stdio: "ignore", windowsHide: true });
  } catch {
    return undefined;
  }
}
