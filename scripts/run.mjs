// Runs on whatever Node the machine has: installs what is missing, then goes on with the project's own Node.
import { spawn } from "node:child_process";
import { existsSync, readFileSync, realpathSync, renameSync, rmSync, symlinkSync } from "node:fs";
import module from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { alone } from "./alone.mjs";
import { goOnAs } from "./go-on-as.mjs";

const root = path.resolve(import.meta.dirname ?? path.dirname(process.argv[1]), "..");
const modules = path.join(root, "node_modules");
const [command, ...args] = process.argv.slice(2);

if (!isInstalled() && !(await alone(() => isInstalled() || install()))) {
  console.error("The packages could not be installed. The reason stands above.");
  process.exit(1);
}

// Without the cache Node compiles the app, and the sources of the programs that it starts, anew.
process.env.NODE_COMPILE_CACHE ??= path.join(root, "node_modules/.cache/compile");
const ownNode = path.join(root, "node_modules/node/bin/node");
const script = path.join(root, "scripts", `${command}.ts`);
if (process.execPath === realpathSync(ownNode)) {
  module.enableCompileCache(process.env.NODE_COMPILE_CACHE);
  process.argv.splice(1, 2, script);
  await import(pathToFileURL(script).href);
} else {
  goOnAs(ownNode, [script, ...args]);
}

async function install() {
  console.log("Installing the project's packages.");
  if (existsSync(modules)) return npm("install");
  const { "node_modules/node": node, ...others } = packagesOf("package-lock.json");
  const doOthersRunScripts = Object.values(others).some(({ hasInstallScript }) => hasInstallScript);
  if (doOthersRunScripts || process.platform === "win32") return npm("ci");
  // Only the project's Node has a script: it fetches another package at its end, and that takes as long
  // as half of the rest. So it comes at the same time, in a folder of its own.
  const apart = path.join(root, "dist/node");
  const all = await Promise.all([
    npm("ci", "--ignore-scripts"),
    npm("install", "--no-save", `--prefix=${apart}`, `node@${node.version}`),
  ]);
  if (all.includes(false)) return false;
  rmSync(path.join(modules, "node"), { recursive: true });
  renameSync(path.join(apart, "node_modules/node"), path.join(modules, "node"));
  symlinkSync("../node/bin/node", path.join(modules, ".bin/node"));
  rmSync(apart, { recursive: true });
  return true;
}

/** Answers whether it worked. */
async function npm(...command) {
  // npm would else ask for each package anew what versions there are.
  const { status, said } = await runNpm(...command, "--prefer-offline");
  // What it has kept may be older than a version that the lock file names.
  const isOutdated = status !== 0 && said.includes("ETARGET");
  const last = isOutdated ? await runNpm(...command) : { status, said };
  process.stderr.write(last.said);
  return last.status === 0;
}

function runNpm(...command) {
  const child = spawn("npm", [...command, "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: ["inherit", "inherit", "pipe"],
    shell: process.platform === "win32",
  });
  let said = "";
  child.stderr.on("data", (part) => {
    said += part;
  });
  return new Promise((resolve) => {
    child.on("error", ({ message }) => resolve({ status: 1, said: `${message}\n` }));
    child.on("close", (status) => resolve({ status, said }));
  });
}

/** Every package of the lock file is there in the version that it names. */
function isInstalled() {
  const wanted = packagesOf("package-lock.json");
  const present = packagesOf("node_modules/.package-lock.json");
  return (
    existsSync(path.join(root, "node_modules/node/bin/node")) &&
    Object.entries(wanted).every(
      ([folder, entry]) =>
        !folder.startsWith("node_modules/") ||
        entry.optional ||
        entry.link ||
        present[folder]?.version === entry.version,
    )
  );
}

function packagesOf(file) {
  try {
    return JSON.parse(readFileSync(path.join(root, file), "utf8")).packages;
  } catch {
    return {};
  }
}
