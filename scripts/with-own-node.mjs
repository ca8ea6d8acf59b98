// Installs what is missing, then goes on with the project's own Node.
import { realpathSync } from "node:fs";
import module from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { goOnAs } from "./go-on-as.mjs";
import { ownNode } from "./own-node.mjs";
import { ensurePackages, root } from "./packages.mjs";

const [command, ...args] = process.argv.slice(2);
await ensurePackages();

// Without the cache Node compiles the app, and the sources of the programs that it starts, anew.
process.env.NODE_COMPILE_CACHE ??= path.join(root, "node_modules/.cache/compile");
const node = ownNode(root);
const script = path.join(root, "scripts", `${command}.ts`);
if (process.execPath === realpathSync(node)) {
  module.enableCompileCache(process.env.NODE_COMPILE_CACHE);
  process.argv.splice(1, 2, script);
  await import(pathToFileURL(script).href);
} else {
  goOnAs(node, [script, ...args]);
}
