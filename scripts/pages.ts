import { readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { build } from "vite";

const root = path.resolve(import.meta.dirname, "..");
const stamp = path.join(root, "dist/built");
const sources = [
  "src/renderer",
  "src/preload",
  "src/shared",
  "packages",
  "vite.config.ts",
  "package-lock.json",
];

/** Builds the window pages and the bridge script when a source is newer than the last build. */
export async function buildPages(): Promise<void> {
  const builtAt = statSync(stamp, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  if (!sources.some((source) => isNewer(path.join(root, source), builtAt))) return;
  const startedAt = new Date();
  rmSync(stamp, { force: true });
  for (const mode of ["pages", "bridge"]) {
    await build({ root, configFile: path.join(root, "vite.config.ts"), mode, logLevel: "warn" });
  }
  writeFileSync(stamp, startedAt.toISOString());
}

function isNewer(entry: string, than: number): boolean {
  const stats = statSync(entry, { throwIfNoEntry: false });
  if (!stats) return false;
  if (!stats.isDirectory()) return stats.mtimeMs > than;
  return readdirSync(entry).some(
    (name) => name !== "node_modules" && isNewer(path.join(entry, name), than),
  );
}
