import { readdirSync } from "node:fs";
import path from "node:path";
import { performance } from "node:perf_hooks";
import { pathToFileURL } from "node:url";
import { ensureBrowser } from "./browser.ts";
import { buildApp } from "./build.ts";

/** What a file in a package's `bench` folder exports. */
type Benchmark = {
  name: string;
  /** The most that the subject may take, in times of its yardstick. */
  goal: number;
} & (Timed | Measured);

/** Both functions do the same amount of work. */
interface Timed {
  yardstick(): unknown;
  subject(): unknown;
}

/** Measures something else than time, and compares it itself. */
interface Measured {
  ratio(): Promise<number>;
}

const ROUNDS = 5;
const root = path.resolve(import.meta.dirname, "..");
const wanted = process.argv[2] ?? "";
/** What the whole app takes is read from what Linux tells of its processes. */
const isLinux = process.platform === "linux";

await ensureBrowser();
await buildApp();
console.log("What each takes, in times of its yardstick, which runs beside it:\n");
if (!isLinux) console.log("The app as a whole is measured on Linux only.");
for (const file of benchmarkFiles().filter((file) => path.relative(root, file).includes(wanted))) {
  const benchmark: Benchmark = await import(pathToFileURL(file).href);
  const { name, goal } = benchmark;
  const ratio = await ("ratio" in benchmark ? benchmark.ratio() : ratioOf(benchmark));
  const verdict = ratio <= goal ? "" : "   too slow";
  console.log(
    `${name.padEnd(64)} ${ratio.toFixed(2).padStart(7)}   goal: at most ${goal}${verdict}`,
  );
}
// Programs that a benchmark measured end with this process.
process.exit();

function benchmarkFiles(): string[] {
  return readdirSync(path.join(root, "packages"))
    .concat(isLinux ? "../src/main" : [], "../src/renderer")
    .map((name) => path.join(root, "packages", name, "bench"))
    .flatMap((folder) => {
      try {
        return readdirSync(folder).map((file) => path.join(folder, file));
      } catch {
        return [];
      }
    })
    .filter((file) => file.endsWith(".ts"))
    .sort();
}

/** The two take turns, so that a busy moment of the machine hits both. The best round counts. */
async function ratioOf({ yardstick, subject }: Timed): Promise<number> {
  let yard = Infinity;
  let own = Infinity;
  for (let round = 0; round < ROUNDS; round++) {
    yard = Math.min(yard, await timeOf(yardstick));
    own = Math.min(own, await timeOf(subject));
  }
  return own / yard;
}

async function timeOf(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}
