import { lstat, open } from "node:fs/promises";
import { compareClientVersions } from "@quillmere/api-client/client-verdict.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { binaryEnv } from "./command.ts";
import { runFile } from "./run.ts";

const VERSION = /^quillmere (\d{1,6}\.\d{1,6}\.\d{1,6})\b/m;

/** What stands where the command is installed. */
export type InstalledCopy =
  | { kind: "none" }
  /** A script, a link or a folder: it belongs to the person. */
  | { kind: "other" }
  /** A program that runs from its sources. */
  | { kind: "checkout"; version: string | undefined }
  /** A release, which the app may replace; without a version when it does not answer. */
  | { kind: "release"; version: string | undefined };

export async function installedCopy(bin: string, env: Environment): Promise<InstalledCopy> {
  const entry = await lstat(bin).catch(() => undefined);
  if (!entry) return { kind: "none" };
  if (!entry.isFile() || (await isScript(bin))) return { kind: "other" };
  return askVersion(bin, env);
}

async function isScript(file: string): Promise<boolean> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(2) });
    return buffer.toString("latin1", 0, bytesRead) === "#!";
  } finally {
    await handle.close();
  }
}

export async function askVersion(
  binary: string,
  env: Environment,
): Promise<Extract<InstalledCopy, { version: unknown }>> {
  const { code, stdout } = await runFile(binary, ["--version"], { env: binaryEnv(env) });
  if (code !== 0) return { kind: "release", version: undefined };
  const version = VERSION.exec(stdout)?.[1];
  return { kind: /source checkout/i.test(stdout) ? "checkout" : "release", version };
}

/** Whether the first version is newer; one that nobody knows is older than any. */
export function isNewer(version: string | undefined, than: string | undefined): boolean {
  if (version === undefined) return false;
  return than === undefined || compareClientVersions(version, than) > 0;
}
