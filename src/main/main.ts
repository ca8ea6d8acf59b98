import { userInfo } from "node:os";
import path from "node:path";
import { createDesktopHost } from "@quillmere/desktop-host/create.ts";
import { startApp } from "./start-app.ts";

const at = (file: string) => path.join(import.meta.dirname, "../..", file);
const { env } = process;
const pages = at("dist/renderer");
const devServer = env.QUILLMERE_DEV_SERVER;

const host = createDesktopHost({
  name: "Quillmere",
  scheme: "quillmere",
  pages,
  bridgeScript: at("dist/bridge/bridge.js"),
  devServer,
  icon: new Uint8Array(),
  env,
});
if (!host.system.facts.packaged) {
  env.QUILLMERE_CLI_PATH ??= at("packages/cli/bin/quillmere.mjs");
  env.QUILLMERE_DESKTOP_BACKGROUND ??= "0";
}

try {
  await startApp({ host, env, accountHome: userInfo().homedir, pages, devServer, process });
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
