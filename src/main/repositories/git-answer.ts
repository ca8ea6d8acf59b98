import type { Environment } from "@quillmere/computer/environment.ts";
import { gitText } from "@quillmere/computer/git/git.ts";

/** Git's answer in a folder; "" when it has none. */
export async function gitAnswer(
  folder: string,
  question: string[],
  { env, timeoutMs }: { env: Environment; timeoutMs: number },
): Promise<string> {
  return (await gitText({ folder, env, timeoutMs }, ...question)) ?? "";
}

export const ORIGIN = ["remote", "get-url", "origin"];
