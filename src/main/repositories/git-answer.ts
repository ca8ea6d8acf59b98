import type { Environment } from "@quillmere/auth-client/environment.ts";
import { runFile } from "../cli/run.ts";

/** Git's answer in a folder; "" when it has none. */
export async function gitAnswer(
  folder: string,
  question: string[],
  { env, timeoutMs }: { env: Environment; timeoutMs: number },
): Promise<string> {
  const { code, stdout } = await runFile("git", ["-C", folder, ...question], { env, timeoutMs });
  return code === 0 ? stdout.trim() : "";
}

export const ORIGIN = ["remote", "get-url", "origin"];
