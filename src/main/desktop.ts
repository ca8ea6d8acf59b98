import { readFileSync } from "node:fs";
import { userInfo } from "node:os";
import path from "node:path";
import { createDesktopHost } from "@quillmere/desktop-host/create.ts";
import type { LaunchOptions } from "./launch.ts";
import { armExitWatchdog } from "./quit/exit-watchdog.ts";

/** A file of the app, by its place in the project. */
export const at = (file: string) => path.join(import.meta.dirname, "../..", file);

/** What the app starts on: the real desktop and this process. */
export function thisDesktop(process: NodeJS.Process): LaunchOptions {
  const { env } = process;
  const pages = at("dist/renderer");
  const devServer = env.QUILLMERE_DEV_SERVER;
  const host = createDesktopHost({
    name: "Quillmere",
    scheme: "quillmere",
    pages,
    bridgeScript: at("dist/bridge/bridge.js"),
    devServer,
    icon: readFileSync(at("src/main/app-icon.png")),
    env,
  });
  return { host, env, account: userInfo(), pages, devServer, process, armExitWatchdog };
}
