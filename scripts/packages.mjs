import { existsSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import path from "node:path";
import { alone } from "./alone.mjs";
import { npm } from "./npm.mjs";
import { ownNode } from "./own-node.mjs";

export const root = path.dirname(import.meta.dirname);
const modules = path.join(root, "node_modules");
/** npm writes it last: where it is missing, packages may be half there. */
const finished = path.join(modules, ".package-lock.json");

/** Ends the process when packages are missing and can't be had. */
export async function ensurePackages() {
  if (isInstalled() || (await alone(() => isInstalled() || install()))) return;
  console.error("The packages could not be installed. The reason stands above.");
  process.exit(1);
}

async function install() {
  const node = nodePackage(process);
  if (!node) {
    console.error(`There is no Node for ${process.platform} on ${process.arch}.`);
    return false;
  }
  console.log("Installing the project's packages.");
  const command = existsSync(finished) ? "install" : "ci";
  rmSync(finished, { force: true });
  // On ARM the tools must fit the Node that runs them.
  const cpu = process.platform === "win32" ? ["--cpu=x64"] : [];
  if (!(await npm(root, [command, ...cpu]))) return false;
  const link = path.join(modules, "node");
  rmSync(link, { recursive: true, force: true });
  // Windows lets everybody make junctions, but not other links. Those need a whole path.
  if (process.platform === "win32") symlinkSync(path.join(modules, node), link, "junction");
  else symlinkSync(node, link);
  return existsSync(ownNode(root));
}

/**
 * The package with Node for a computer. Windows on ARM runs the one for x64.
 *
 * @param {{ platform: string, arch: string }} computer
 * @returns {string | undefined}
 */
export function nodePackage({ platform, arch }) {
  const cpu = platform === "win32" ? "x64" : arch;
  const packages = packagesOf("package-lock.json");
  return Object.keys(packages[""].optionalDependencies).find((name) => {
    const entry = packages[`node_modules/${name}`];
    return entry?.bin?.node && `${entry.os}` === platform && `${entry.cpu}` === cpu;
  });
}

/** Every package of the lock file is there in the version that it names. */
function isInstalled() {
  const wanted = packagesOf("package-lock.json");
  const present = packagesOf("node_modules/.package-lock.json");
  const own = `node_modules/${nodePackage(process)}`;
  return (
    existsSync(ownNode(root)) &&
    Object.entries(wanted).every(
      ([folder, entry]) =>
        !folder.startsWith("node_modules/") ||
        (entry.optional && folder !== own) ||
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
