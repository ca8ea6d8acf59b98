import { execFile } from "node:child_process";

export interface GitOptions {
  folder: string;
  env?: Readonly<Record<string, string | undefined>>;
  timeoutMs?: number;
}

/** Runs git without a shell and without asking for anything. Rejects when git refuses or is late. */
export function git(
  { folder, env, timeoutMs = 10_000 }: GitOptions,
  ...args: string[]
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    execFile(
      "git",
      args,
      {
        cwd: folder,
        env: { ...env, GIT_TERMINAL_PROMPT: "0", GIT_OPTIONAL_LOCKS: "0" },
        encoding: "buffer",
        maxBuffer: 256 * 1024 * 1024,
        timeout: timeoutMs,
        windowsHide: true,
      },
      (error, stdout) => (error ? reject(error) : resolve(stdout)),
    );
  });
}

/** One line of an answer, or nothing when git has none. */
export async function gitLine(options: GitOptions, ...args: string[]): Promise<string | undefined> {
  const answer = await git(options, ...args).catch(() => undefined);
  return answer?.toString().trim() || undefined;
}
