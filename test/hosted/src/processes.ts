import { type ChildProcess, spawn } from "node:child_process";
import { text } from "node:stream/consumers";
import { compileCache } from "@quillmere/backend/store/compile-cache.ts";

/** A process of its own that runs a piece of JavaScript against the project's packages. */
export interface ScriptRun {
  child: ChildProcess;
  /** What it printed, once it has ended well. Fails with its error output otherwise. */
  output: Promise<string>;
}

/** `env` is the whole environment of the process, but for the place of compiled code. */
export function startScript(script: string, env: Record<string, string>): ScriptRun {
  const child = spawn(process.execPath, ["--input-type=module", "--eval", script], {
    env: { ...compileCache(), ...env },
    stdio: ["ignore", "pipe", "pipe"],
  });
  const ended = new Promise<number | null>((resolve) => child.once("close", resolve));
  const output = Promise.all([text(child.stdout), text(child.stderr), ended]).then(
    ([printed, errors, status]) => {
      if (status !== 0) throw new Error(`The script ended with ${status}. ${errors}`);
      return printed;
    },
  );
  // A killed script is no fault of the test that killed it.
  output.catch(() => {});
  return { child, output };
}

/** Runs the same script in several processes at once. */
export function runTogether(
  count: number,
  script: string,
  env: Record<string, string>,
): Promise<string[]> {
  return Promise.all(Array.from({ length: count }, () => startScript(script, env).output));
}
