import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

/** Only root on Debian and its kin can install packages without asking anybody. */
export function canInstallPackages(): boolean {
  return process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
}

/** True when the packages are there afterwards. */
export function installPackages(names: string[]): boolean {
  console.log(`Installing ${names.join(", ")}.`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const run = (...args: string[]) =>
    spawnSync("apt-get", ["-qq", ...args], { stdio: ["ignore", "ignore", "inherit"], env })
      .status === 0;
  return run("update") && run("install", "-y", "--no-install-recommends", ...names);
}
