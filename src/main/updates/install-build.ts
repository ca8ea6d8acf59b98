import { execFile, spawn } from "node:child_process";
import { chmodSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { System } from "@quillmere/desktop-host/host.ts";
import { complain } from "../log.ts";
import { startCommand } from "../start-command.ts";
import { bundleAround, checkSignature, swapBundles } from "./mac-bundle.ts";
import { START_AFTER_INSTALL } from "./start-after-install.ts";
import { preparedParts, swapArguments } from "./swap-later.ts";
import { unpackBuild } from "./unpack-build.ts";

interface InstallOptions {
  version: string;
  /** The person asked for the new build now. */
  restart: boolean;
  /** False at the end of the person's session, when nobody answers a question. */
  isAttended: boolean;
}

/** How this computer's kind of build waits and is installed. */
export interface BuildKind {
  /** In the feed: "linux-x64-appimage", "darwin-arm64". */
  buildName: string;
  /** Where a checked build waits for the app's end. */
  file: string;
  /** What else may lie there once it was prepared. */
  preparedFolder?: string;
  /** What a checked file needs before the app's end can install it. */
  prepare?: () => Promise<void>;
  /** The person sees that a downloaded build is being prepared. Elsewhere it still counts as downloading. */
  showsPreparing?: boolean;
  /** Puts the build in the place of this one. Called as the process ends, so nothing in it waits. */
  install: (options: InstallOptions) => void;
}

/** Nothing for a Mac's app that lies in no bundle. */
export function buildKind(
  { facts, profileFolder }: Pick<System, "facts" | "profileFolder">,
  env: Environment,
): BuildKind | undefined {
  const system = `${facts.platform}-${facts.arch}`;
  if (facts.platform === "win32") return windowsKind(system, facts, env);
  if (facts.platform === "darwin") {
    const bundle = bundleAround(facts.appFolder);
    return bundle ? bundleKind(system, bundle, startCommand(facts, env), env) : undefined;
  }
  if (env.APPIMAGE) return appImageKind(system, env.APPIMAGE, env);
  const file = path.join(profileFolder, "updates", "quillmere.deb");
  return packageKind(system, file, startCommand(facts, env), env);
}

/** Only the system's installer puts a package in place. It asks the person, who may decline. */
function packageKind(
  system: string,
  file: string,
  start: ReturnType<typeof startCommand>,
  env: Environment,
): BuildKind {
  return {
    buildName: `${system}-deb`,
    file,
    install: ({ version, restart, isAttended }) => {
      if (restart) startDetached("sh", ["-c", START_AFTER_INSTALL, "sh", file, ...start], env);
      else if (isAttended && !wasOffered(file, version)) startDetached("xdg-open", [file], env);
      else return;
      noteOffer(file, version);
    },
  };
}

/** The new bundle waits beside the old one, on the same disk. */
function bundleKind(
  buildName: string,
  bundle: string,
  [program, ...args]: ReturnType<typeof startCommand>,
  env: Environment,
): BuildKind {
  const file = besideApp(bundle);
  const preparedFolder = `${file}.unpacked`;
  const next = path.join(preparedFolder, path.basename(bundle));
  return {
    buildName,
    file,
    preparedFolder,
    showsPreparing: true,
    prepare: async () => {
      await unpackBuild(file, next, env);
      await checkSignature(next, bundle, env);
    },
    install: ({ restart }) => {
      orComplain(() => swapBundles(bundle, next, path.join(preparedFolder, "previous")));
      if (restart) startDetached(program, args, env);
    },
  };
}

/** The app's folder is the one with its `package.json`. */
function windowsKind(buildName: string, facts: System["facts"], env: Environment): BuildKind {
  const folder = facts.appFolder;
  const file = besideApp(folder);
  const preparedFolder = `${file}.unpacked`;
  const { next, node } = preparedParts(preparedFolder);
  return {
    buildName,
    file,
    preparedFolder,
    prepare: async () => {
      await unpackBuild(file, next, env);
      await copyFile(facts.executable, node);
      // A virus scanner or a company's rule may hold up or refuse a new program: not when the app has ended.
      await promisify(execFile)(node, ["--version"], { env, windowsHide: true });
    },
    install: ({ restart }) => {
      const start = restart ? startCommand(facts, env) : [];
      // Nor does Windows move or remove a folder that a program works in, and the new app inherits this one.
      const cwd = path.dirname(folder);
      startDetached(node, swapArguments(folder, preparedFolder, start), env, cwd);
    },
  };
}

/** It needs no more room on the disk to take the old one's place. */
function appImageKind(system: string, appImage: string, env: Environment): BuildKind {
  const file = besideApp(appImage);
  return {
    buildName: `${system}-appimage`,
    file,
    install: ({ restart }) => {
      orComplain(() => {
        chmodSync(file, 0o755);
        renameSync(file, appImage);
      });
      if (restart) startDetached(appImage, [], env);
    },
  };
}

function besideApp(app: string): string {
  return path.join(path.dirname(app), `.${path.basename(app)}.new`);
}

function orComplain(install: () => void): void {
  try {
    install();
  } catch (error) {
    complain(`[update] the new build could not be installed: ${error}`);
  }
}

function noteOffer(file: string, version: string): void {
  try {
    writeFileSync(offerNote(file), version);
  } catch (error) {
    complain(`[update] the next quit offers ${version} again: ${error}`);
  }
}

/** Who declined a version at one quit isn't asked at each. */
function wasOffered(file: string, version: string): boolean {
  try {
    return readFileSync(offerNote(file), "utf8") === version;
  } catch {
    return false;
  }
}

function offerNote(file: string): string {
  return `${file}.offered`;
}

function startDetached(program: string, args: string[], env: Environment, cwd?: string): void {
  spawn(program, args, { env, cwd, detached: true, stdio: "ignore", windowsHide: true }).unref();
}
