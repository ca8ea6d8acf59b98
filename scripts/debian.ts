import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";

/** Only root on Debian and its kin can install packages without asking anybody. */
export function canInstallPackages(): boolean {
  return process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
}

/** True when the packages are there afterwards. */
export async function installPackages(names: string[]): Promise<boolean> {
  console.log(`Installing ${names.join(", ")}.`);
  return (
    (await aptGet("update")) && (await aptGet("install", "-y", "--no-install-recommends", ...names))
  );
}

async function aptGet(...args: string[]): Promise<boolean> {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const child = spawn("apt-get", ["-qq", ...args], { stdio: ["ignore", "ignore", "inherit"], env });
  const [status] = await once(child, "exit");
  return status === 0;
}
