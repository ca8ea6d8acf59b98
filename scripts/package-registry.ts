import { execSync } from "node:child_process";
import path from "node:path";

/** What the bundler puts in the place of `QUILLMERE_BUILD_SETTINGS`. */
export function buildSettings(): string {
  return JSON.stringify({ packageRegistry: npmsOwnRegistry() });
}

/** Where npm finds packages unless it is told otherwise: no setting of this computer gets into a build. */
function npmsOwnRegistry(): string {
  const own = Object.entries(process.env).filter(([name]) => !/^npm_config_/i.test(name));
  const files = ["user", "global"].map(
    (whose) => `"--${whose}config=${path.join(import.meta.dirname, `no-${whose}-npmrc`)}"`,
  );
  return execSync(`npm config get registry ${files.join(" ")}`, {
    cwd: import.meta.dirname,
    env: Object.fromEntries(own),
    encoding: "utf8",
    stdio: ["ignore", "pipe", "inherit"],
  }).trim();
}
