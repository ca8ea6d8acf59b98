import { existsSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { renameOver } from "@quillmere/computer/files/atomic-replace.ts";
import { alone } from "./alone.mjs";
import { licencesOf } from "./licences.ts";

const root = path.resolve(import.meta.dirname, "..");
const dist = path.join(root, "dist");
/** No build holds a test. */
const NOT_BUILT = /^node_modules$|\.test\./;
/** On Windows a virus scanner holds new files for a while, and a running app those that it reads. */
const PATIENCE = { budgetMs: 10_000 };
const REMOVAL = { recursive: true, force: true, maxRetries: 10 };
const sources = [
  "src",
  "packages",
  "scripts/build.ts",
  "scripts/licences.ts",
  "scripts/narrow-scripts.ts",
  "scripts/package-registry.ts",
  "vite.config.ts",
  "package-lock.json",
];

/** What is built together: its modes in `vite.config.ts`, each with its folder. */
interface Work {
  /** The file that tells when. */
  stamp: string;
  parts: Record<string, string>;
}

const app: Work = {
  stamp: path.join(dist, "built"),
  parts: { pages: "renderer", bridge: "bridge", background: "main", tool: "tool/bin" },
};
const kit: Work = { stamp: path.join(dist, "kit-built"), parts: { kit: "kit" } };

/** Where `buildApp` puts the scripts and pages. */
export const appFolders = Object.values(app.parts).map((folder) => path.join(dist, folder));

/** Builds what the app runs from when a source is newer than the last build. */
export const buildApp = () => buildOnce(app);

/** Builds the page with every part, which tests and developers open, in the same way. */
export const buildKit = () => buildOnce(kit);

export const isAppBuilt = () => isBuilt(app);

async function buildOnce(work: Work): Promise<void> {
  if (isBuilt(work)) return;
  await alone(async () => {
    if (!isBuilt(work)) await build(work);
  });
}

function isBuilt({ stamp }: Work): boolean {
  const builtAt = statSync(stamp, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return !sources.some((source) => isNewer(path.join(root, source), builtAt));
}

async function build({ stamp, parts }: Work): Promise<void> {
  const startedAt = new Date();
  const mode = process.env.NODE_ENV;
  // A test that builds brings "test" along, and Vite would take React's slow development build.
  process.env.NODE_ENV = "production";
  await Promise.all(
    Object.entries(parts).map(([mode, folder]) => buildPart(mode, path.join(dist, folder))),
  );
  // The programs that we start next must not take it over.
  if (mode === undefined) delete process.env.NODE_ENV;
  else process.env.NODE_ENV = mode;
  const licences = licencesOf(root, path.join(root, "packages/cli"));
  writeFileSync(path.join(dist, "licences.txt"), licences);
  writeFileSync(stamp, "");
  utimesSync(stamp, startedAt, startedAt);
}

/** The new files take the old ones' place at once, so that an app that starts meanwhile finds them whole. */
async function buildPart(mode: string, target: string): Promise<void> {
  const { build: buildWithVite } = await import("vite"); // it takes a while to load
  const fresh = `${target}-new`;
  const configFile = path.join(root, "vite.config.ts");
  await buildWithVite({ configFile, mode, logLevel: "warn", build: { outDir: fresh } });
  const old = `${target}-old`;
  rmSync(old, REMOVAL);
  if (existsSync(target)) renameOver(target, old, PATIENCE);
  renameOver(fresh, target, PATIENCE);
  rmSync(old, REMOVAL);
}

function isNewer(entry: string, than: number): boolean {
  const stats = statSync(entry, { throwIfNoEntry: false });
  if (!stats) return false;
  if (!stats.isDirectory()) return stats.mtimeMs > than;
  return readdirSync(entry).some(
    (name) => !NOT_BUILT.test(name) && isNewer(`${entry}/${name}`, than),
  );
}

if (import.meta.main) await buildApp();
