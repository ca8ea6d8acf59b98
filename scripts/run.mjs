// Runs on whatever Node the machine has: installs what is missing, then goes on with the project's own Node.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { alone } from "./alone.mjs";

const root = path.resolve(import.meta.dirname ?? path.dirname(process.argv[1]), "..");
const [command, ...args] = process.argv.slice(2);

if (!isInstalled() && !(await alone(() => isInstalled() || install()))) {
  console.error("The packages could not be installed. The reason stands above.");
  process.exit(1);
}

const child = spawn(
  path.join(root, "node_modules/node/bin/node"),
  [path.join(root, "scripts", `${command}.ts`), ...args],
  { stdio: "inherit" },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
child.on("exit", (status) => process.exit(status ?? 1));

function install() {
  console.log("Installing the project's packages.");
  const how = existsSync(path.join(root, "node_modules")) ? "install" : "ci";
  const npm = spawnSync("npm", [how, "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  return npm.status === 0;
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
