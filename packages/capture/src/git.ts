import { execFile } from "node:child_process";
import type { Environment } from "@quillmere/auth-client/environment.ts";

export interface GitOptions {
  folder: string;
  env: Environment;
  /** Git's own variables; those of our process never count. */
  settings?: Readonly<Record<`GIT_${string}`, string>>;
  input?: string;
  timeoutMs?: number;
}

/** The code of a failure that is no refusal of git. */
export const TOO_LATE = "ETIMEDOUT";

const LONGEST_ANSWER_BYTES = 256 * 1024 * 1024;

/**
 * Runs git without a shell and without asking for anything. Rejects, with what git said as `stderr`,
 * when it refuses or is late.
 */
export function git(
  { folder, env, settings, input, timeoutMs = 10_000 }: GitOptions,
  ...args: string[]
): Promise<Buffer> {
  const own = Object.entries(env).filter(([name]) => !name.startsWith("GIT_"));
  const options = {
    cwd: folder,
    env: { ...Object.fromEntries(own), ...QUIET, ...settings },
    encoding: "buffer",
    maxBuffer: LONGEST_ANSWER_BYTES,
    // With `timeout`, an answer that a busy thread takes up late comes empty, and as a success.
    signal: AbortSignal.timeout(timeoutMs),
    windowsHide: true,
  } as const;
  return new Promise((resolve, reject) => {
    const child = execFile("git", args, options, (error, answer, said) =>
      error ? reject(failure(error, said.toString())) : resolve(answer),
    );
    // Git may end before it has read everything: its status tells.
    child.stdin?.on("error", () => undefined).end(input);
  });
}

const QUIET = {
  GIT_TERMINAL_PROMPT: "0",
  GIT_OPTIONAL_LOCKS: "0",
  GIT_LITERAL_PATHSPECS: "1",
  /** Of what it says: some of it is read. */
  LANGUAGE: "en",
};

function failure(error: Error, stderr: string): Error {
  if (error.name !== "AbortError") return Object.assign(error, { stderr });
  const late = new Error("Git did not answer in time.", { cause: error });
  return Object.assign(late, { code: TOO_LATE });
}

/** An answer as text, or nothing when git has none. */
export async function gitText(options: GitOptions, ...args: string[]): Promise<string | undefined> {
  const answer = await git(options, ...args).catch(() => undefined);
  return answer?.toString().trim() || undefined;
}
