import path from "node:path";
import { createDesktopHost } from "@quillmere/desktop-host/create.ts";
import { startApp } from "./app.ts";

const root = path.resolve(import.meta.dirname, "../..");
const at = (file: string) => path.join(root, file);

const host = createDesktopHost({
  name: "Quillmere",
  scheme: "quillmere",
  pages: at("dist/renderer"),
  bridgeScript: at("dist/bridge/bridge.js"),
  devServer: process.env.QUILLMERE_DEV_SERVER,
  icon: new Uint8Array(),
  env: process.env,
});
if (!host.system.facts.packaged) {
  process.env.QUILLMERE_CLI_PATH ??= at("packages/cli/bin/quillmere.mjs");
  process.env.QUILLMERE_DESKTOP_BACKGROUND ??= "0";
}
await startApp({ host, env: process.env });
