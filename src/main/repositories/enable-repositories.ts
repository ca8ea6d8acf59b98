import { basename } from "node:path";
import { type Environment, homeFolder } from "@quillmere/computer/environment.ts";
import type { EnablePlan, EnableProgress } from "@quillmere/schema/bridge/repositories.ts";
import type { EnableResult } from "../../shared/bridge.ts";
import type { CliCommand } from "../cli/command.ts";
import { type Lines, runEnable } from "./run-enable.ts";

/** Only a person's click that named the move adds these: nothing else moves the computer. */
export const CONFIRMED_MOVE = ["--move", "--via", "desktop"];

const LIMIT_MS = 180_000;
const HISTORY = ["import", "--here", "--since", "30d", "--no-summarize", "--yes", "--wait"];
const IMPORTED = /(?:Sent|Saved|Brought in) (\d+) sessions?/;

interface EnableRun {
  /** Absent when the run is about the computer alone. */
  path?: string;
  args: string[];
}

export interface EnableOptions {
  env: Environment;
  onLine?: Lines;
  onProgress?: (progress: EnableProgress) => void;
  /** For each command. */
  timeoutMs?: number;
}

/**
 * Turns on what a plan asks for, one repository after the other. The first that fails ends it;
 * those before it stay on, and the whole plan may be run again.
 */
export async function enableRepositories(
  cli: CliCommand | undefined,
  plan: EnablePlan,
  { env, onLine = () => {}, onProgress = () => {}, timeoutMs = LIMIT_MS }: EnableOptions,
): Promise<EnableResult> {
  const telling = { onLine, timeoutMs };
  const enabled: string[] = [];
  for (const { path, args } of enableRuns(plan)) {
    if (path === undefined) {
      const timeoutMessage = "Saving your answer took longer than 3 minutes and was stopped.";
      const result = await runEnable(cli, args, {
        ...telling,
        cwd: homeFolder(env),
        timeoutMessage,
      });
      return result.ok ? { ok: true, enabled } : { ...result, enabled };
    }
    const name = basename(path);
    onLine(`${name}:`);
    onProgress({ path, phase: "enabling" });
    const timeoutMessage = `Turning on saving in ${name} took too long, so it was stopped. Nothing was lost. Try again.`;
    const result = await runEnable(cli, args, { ...telling, cwd: path, timeoutMessage });
    if (!result.ok) {
      const { message } = result;
      onProgress({ path, phase: "failed", message });
      return { ok: false, message: `${name}: ${message}`, enabled, failed: path };
    }
    enabled.push(path);
    onProgress({ path, phase: "enabled" });
    if (plan.history && plan.backend === "hosted") {
      onProgress({ path, phase: "importing" });
      onProgress(await importHistory(cli, path, telling));
    } else if (plan.history) {
      // On Local the daemon brings them in by itself.
      onProgress({ path, phase: "imported", imported: 0, background: true });
    }
  }
  return { ok: true, enabled };
}

function enableRuns(plan: EnablePlan): EnableRun[] {
  const isHosted = plan.backend === "hosted";
  const move = plan.move ? CONFIRMED_MOVE : [];
  const subscription = plan.subscription && !isHosted ? ["--subscription", plan.subscription] : [];
  if (plan.repositories.length === 0) {
    if (subscription.length === 0) return [];
    return [{ args: ["enable", "--local", "--no-folder", ...move, ...subscription] }];
  }
  return plan.repositories.map(({ path, share, workspace }, place) => ({
    path,
    args: [
      "enable",
      isHosted ? "--hosted" : "--local",
      ...move,
      ...(share && !isHosted ? ["--share", share] : []),
      ...(place === 0 ? subscription : []),
      ...(workspace === undefined ? [] : ["--workspace", workspace]),
    ],
  }));
}

/** Brings in a repository's sessions of the last 30 days. A failure is told, and ends nothing. */
async function importHistory(
  cli: CliCommand | undefined,
  path: string,
  { onLine, timeoutMs }: { onLine: Lines; timeoutMs: number },
): Promise<EnableProgress> {
  const lines: string[] = [];
  const result = await runEnable(cli, HISTORY, {
    cwd: path,
    onLine: (line) => {
      lines.push(line);
      onLine(line);
    },
    timeoutMs,
    timeoutMessage: "Bringing in earlier sessions took too long.",
  });
  if (!result.ok) return { path, phase: "imported", imported: 0, message: result.message };
  return { path, phase: "imported", imported: importedCount(lines) };
}

function importedCount(lines: string[]): number {
  const count = lines.map((line) => IMPORTED.exec(line)?.[1]).find((found) => found !== undefined);
  return Number(count ?? 0);
}
