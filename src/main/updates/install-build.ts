import { spawn } from "node:child_process";
import { chmodSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { System } from "@quillmere/desktop-host/host.ts";
import { complain } from "../log.ts";
import { startCommand } from "../start-command.ts";
import { bundleAround, swapBundles, unpackBundle } from "./mac-bundle.ts";

interface InstallOptions {
  version: string;
  /** The person asked for the new build now. */
  restart: boolean;
}

/** How this machine's kind of build waits and is installed. */
export interface BuildKind {
  /** In the feed: "linux-x64-appimage", "darwin-arm64". */
  buildName: string;
  /** Where a checked build waits for the app's end. */
  file: string;
  /** What else may lie there once it was prepared. */
  preparedFolder?: string;
  /** What a checked file needs before the app's end can install it. */
  prepare?: () => Promise<void>;
  /** Puts the build in the place of this one. Called as the process ends, so nothing in it waits. */
  install: (options: InstallOptions) => void;
}

/**
 * Nothing where a build can't take this one's place. On Windows it can't: the Local daemon outlives the
 * app and may run from the app's folder, which the system then lets nobody move.
 */
export function buildKind(
  { facts, profileFolder }: Pick<System, "facts" | "profileFolder">,
  env: Environment,
): BuildKind | undefined {
  const machine = `${facts.platform}-${facts.arch}`;
  if (facts.platform === "win32") return undefined;
  if (facts.platform === "darwin") {
    const bundle = bundleAround(facts.appFolder);
    return bundle ? bundleKind(machine, bundle, startCommand(facts, env), env) : undefined;
  }
  if (env.APPIMAGE) return appImageKind(machine, env.APPIMAGE, env);
  const file = path.join(profileFolder, "updates", "quillmere.deb");
  return {
    buildName: `${machine}-deb`,
    file,
    install: ({ version, restart }) => {
      if (restart || !wasOffered(file, version)) offerPackage(file, version, env);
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
    prepare: () => unpackBundle(file, next, env),
    install: ({ restart }) => {
      orComplain(() => swapBundles(bundle, next, path.join(preparedFolder, "previous")));
      if (restart) startDetached(program, args, env);
    },
  };
}

/** It needs no more room on the disk to take the old one's place. */
function appImageKind(machine: string, appImage: string, env: Environment): BuildKind {
  const file = besideApp(appImage);
  return {
    buildName: `${machine}-appimage`,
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

/**
 * Opens the package in the system's installer. That one asks the person, who may decline, and wants an
 * administrator's password. It tells nobody how it went and starts no app: the person does.
 */
function offerPackage(file: string, version: string, env: Environment): void {
  startDetached("xdg-open", [file], env);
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

function startDetached(program: string, args: string[], env: Environment): void {
  spawn(program, args, { env, detached: true, stdio: "ignore" }).unref();
}
