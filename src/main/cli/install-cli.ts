/*
 * Decides what happens to the command-line tool at the install path, and reports its state. Both
 * exported functions compare two things: the version the bundled binary prints when it is run, and
 * whatever stands at the install path now. An install either keeps that copy or swaps the bundled
 * one in, notes the install method and runs the result to prove it works. PATH comes last and only
 * on request. Expected failures are returned as a sentence instead of thrown.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { CliInstallState } from "@quillmere/schema/bridge/cli-install.ts";
import { messageOf } from "@quillmere/schema/words.ts";
import { binaryEnv } from "./command.ts";
import { ensurePath, type PathFacts } from "./ensure-path.ts";
import { INSTALL_COMMAND } from "./install-command.ts";
import { installDir, installedBin, shownPath } from "./install-paths.ts";
import { askVersion, type InstalledCopy, installedCopy, isNewer } from "./installed-copy.ts";
import { type PathOutcome, pathSentence } from "./path-outcome.ts";
import { runFile } from "./run.ts";
import { swapCopy } from "./swap-copy.ts";

export interface InstallFacts extends PathFacts {
  /** The release of the command that this app carries. */
  bundled: string | undefined;
  now?: () => number;
}

/**
 * `ok: true` means only that nothing failed. The command may still be absent or belong to the
 * person, so callers have to look at `action`.
 */
export type CliInstallOutcome = { ok: false; message: string } | CliInstalled;

interface CliInstalled {
  ok: true;
  /**
   * "kept-other" covers a source checkout as well as a script, link or folder. "absent" comes up
   * only with `ifInstalled`.
   */
  action: "absent" | "installed" | "upgraded" | "current" | "kept-newer" | "kept-other";
  bin: string;
  /** Of the copy that is there now. */
  version?: string;
  /**
   * Set only when `modifyPath` was asked for and the run got as far as ensurePath.
   */
  path?: PathOutcome;
  /** Sentences for the log and the dialogs. */
  lines: string[];
}

interface InstallOptions {
  /** Only ever replaces an older release that is there already. */
  ifInstalled?: boolean;
  /** Also lets new terminals find the command. */
  modifyPath?: boolean;
}

/** The command as Settings shows it. */
export async function cliInstallStatus(facts: InstallFacts): Promise<CliInstallState> {
  const { bundled, env, platform } = facts;
  if (bundled === undefined) {
    const reason = "This build of the app does not carry the command-line tool.";
    return { state: "unavailable", reason };
  }
  // There is no version when the program does not start, exits with an error or prints no version
  // line, so this one check covers them all.
  const { version: bundledVersion } = await askVersion(bundled, env);
  if (bundledVersion === undefined) {
    const reason = "The app's copy of the command-line tool does not run on this machine.";
    return { state: "unavailable", reason };
  }
  const bin = installedBin(env, platform);
  const path = shownPath(bin, env);
  const copy = await installedCopy(bin, env);
  if (copy.kind === "none") return { state: "missing", path, bundledVersion };
  const version = copy.kind === "other" ? undefined : copy.version;
  const ours = copy.kind === "release";
  // A release that does not answer has no version, and isNewer ranks that below any known one, so
  // it counts as outdated. A checkout never does, because `ours` is false.
  const newerInApp = ours && isNewer(bundledVersion, version);
  // A null version tells Settings that something is installed but its version is unknown.
  return { state: "installed", path, version: version ?? null, bundledVersion, newerInApp, ours };
}

/**
 * Puts the app's release of the command where hooks and terminals find it. An older release is
 * replaced; nothing that the person put there ever is.
 */
export async function installCli(
  facts: InstallFacts,
  { ifInstalled = false, modifyPath = false }: InstallOptions = {},
): Promise<CliInstallOutcome> {
  const { bundled, env, platform } = facts;
  if (bundled === undefined) {
    const message = `This build of the app does not carry the command-line tool. Install it with ${INSTALL_COMMAND}`;
    return { ok: false, message };
  }
  const bin = installedBin(env, platform);
  const copy = await installedCopy(bin, env);
  // Comes before the bundled binary is run, so a machine without the command gets "absent" even
  // when the app's copy could not run there.
  if (copy.kind === "none" && ifInstalled) return { ok: true, action: "absent", bin, lines: [] };
  const { version } = await askVersion(bundled, env);
  if (version === undefined) {
    const message = "The app's copy of the command-line tool does not run on this machine.";
    return { ok: false, message };
  }
  const kept = keptCopy(copy, version, shownPath(bin, env));
  const outcome = kept
    ? { ok: true as const, bin, ...kept }
    : await putInPlace({ ...facts, bundled }, bin, copy, version);
  // "current" and "kept-newer" still go on to the PATH step, since the app's command stands there.
  // A person's own program gets no PATH change.
  if (!outcome.ok || !modifyPath || outcome.action === "kept-other") return outcome;
  const path = await ensurePath(facts);
  // The PATH sentence goes last, so `lines[0]` still tells what happened to the command;
  // menuInstallReport falls back on that line.
  return { ...outcome, path, lines: [...outcome.lines, pathSentence(path, env)] };
}

/** Why the copy that is there stays, or nothing when the app's takes its place. */
function keptCopy(
  copy: InstalledCopy,
  version: string,
  shown: string,
): Pick<CliInstalled, "action" | "version" | "lines"> | undefined {
  switch (copy.kind) {
    case "none":
      return undefined;
    case "other": {
      const line = `Left ${shown} as it is: it is not a copy this app installed.`;
      return { action: "kept-other", lines: [line] };
    }
    case "checkout": {
      const line = `Left ${shown} as it is: it runs a source checkout.`;
      return { action: "kept-other", version: copy.version, lines: [line] };
    }
    case "release": {
      // With 1.4.0 in the app, an installed 1.5.0 is kept as newer, 1.4.0 is "current", and 1.3.0
      // falls through to be replaced. So does a release without a version, which is neither newer
      // nor equal.
      if (isNewer(copy.version, version)) {
        const line = `Kept quillmere ${copy.version} at ${shown}: it is newer than this app's ${version}.`;
        return { action: "kept-newer", version: copy.version, lines: [line] };
      }
      if (copy.version !== version) return undefined;
      const line = `quillmere ${version} is installed at ${shown}.`;
      return { action: "current", version, lines: [line] };
    }
  }
}

async function putInPlace(
  facts: InstallFacts & { bundled: string },
  bin: string,
  copy: InstalledCopy,
  version: string,
): Promise<CliInstallOutcome> {
  const { env } = facts;
  const shown = shownPath(bin, env);
  try {
    await swapCopy(facts.bundled, bin, facts);
  } catch (error) {
    const message = `Could not install the quillmere command at ${shown}: ${messageOf(error)}`;
    return { ok: false, message };
  }
  await markInstallMethod(installDir(env));
  // Asks the installed file, not the bundled one, and wants the exact version: a file that starts
  // but reports another release fails too.
  if ((await askVersion(bin, env)).version !== version) {
    const message = `The quillmere command at ${shown} did not run after installing.`;
    return { ok: false, message };
  }
  // `copy` describes what stood there before the swap. keptCopy has already held back "other" and
  // "checkout", so anything but a release means the place was empty.
  if (copy.kind !== "release") {
    const lines = [`Installed quillmere ${version} at ${shown}.`];
    return { ok: true, action: "installed", bin, version, lines };
  }
  // The handover runs the new binary, so it has to follow the version check. Empty entries, from
  // an unknown old version or a silent handover, are filtered out.
  const lines = [
    copy.version === undefined ? "" : `Upgrading quillmere ${copy.version} to ${version}.`,
    `Upgraded to quillmere ${version} at ${shown}.`,
    await handOver(bin, env),
  ].filter((line) => line !== "");
  return { ok: true, action: "upgraded", bin, version, lines };
}

/** The tool reads there how it is upgraded. */
async function markInstallMethod(folder: string): Promise<void> {
  const method = { v: 1, method: "script", upgrade: INSTALL_COMMAND };
  const file = join(folder, "install-method.json");
  // A failed write is ignored: the command itself is already in place, and the install should not
  // fail over this note.
  await writeFile(file, `${JSON.stringify(method)}\n`).catch(() => {});
}

/** Lets an older copy that runs in the background end in favour of this one; answers its words. */
async function handOver(bin: string, env: Environment): Promise<string> {
  const settings = { env: binaryEnv(env) };
  // runFile never rejects and the exit code is not looked at, so a failed handover leaves the
  // upgrade a success.
  return (await runFile(bin, ["capture-tailer", "--if-older"], settings)).stdout.trim();
}
