// Runs on whatever Node the machine has: installs what is missing, then goes on with the project's own Node.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync, realpathSync } from "node:fs";
import module from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { alone } from "./alone.mjs";
import { goOnAs } from "./go-on-as.mjs";

const root = path.resolve(import.meta.dirname ?? path.dirname(process.argv[1]), "..");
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

function install() {
  console.log("Installing the project's packages.");
  const how = existsSync(path.join(root, "node_modules")) ? "install" : "ci";
  const npm = (...options) =>
    spawnSync("npm", [how, "--no-audit", "--no-fund", "--loglevel=error", ...options], {
      cwd: root,
      stdio: ["inherit", "inherit", "pipe"],
      shell: process.platform === "win32",
      encoding: "utf8",
    });
  // npm would else ask for each package anew what versions there are.
  let { status, stderr } = npm("--prefer-offline");
  // What it has kept may be older than a version that the lock file names.
  if (status !== 0 && stderr?.includes("ETARGET")) ({ status, stderr } = npm());
  process.stderr.write(stderr ?? "");
  return status === 0;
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
