import type { Environment } from "@quillmere/computer/environment.ts";
import { z } from "zod";
import { type ActivityOptions, type ActivityOutcome, noteActiveToday } from "./active-ping.ts";
import { countFailure, countFeature, type UsageFailure, type UsageFeature } from "./counts.ts";
import { localDay } from "./days.ts";

/** The home that the app counts for; absent while it does not count. */
let counting: Environment | undefined;

/** Set once at start-up, and true only in an app that sends at all. */
export function setDesktopCounting(on: boolean, env: Environment): void {
  counting = on ? env : undefined;
}

export function desktopFeature(name: UsageFeature): void {
  if (counting) countFeature(name, { env: counting, force: true });
}

export function desktopFailure(kind: UsageFailure): void {
  if (counting) countFailure(kind, { env: counting, force: true });
}

const ToAgent = z.object({ target: z.literal("agent") });

/** What a successful write through the bridge counts as. */
export function countedCall(path: string, input: unknown): UsageFeature | undefined {
  if (path === "sessions.fork") return "forks";
  const isSteer = path === "terminal.postMessage" && ToAgent.safeParse(input).success;
  return isSteer ? "steersSent" : undefined;
}

/**
 * What the app calls at its start and whenever a window comes to the front: it can stay open for
 * days, and each of them counts.
 */
export function desktopActivity({
  enabled,
  version,
  official,
  env,
  now = Date.now,
  send = noteActiveToday,
}: {
  enabled: boolean;
  version: string;
  /** An official release. */
  official: boolean;
  env: Environment;
  now?: () => number;
  send?: (options: ActivityOptions) => Promise<ActivityOutcome>;
}): () => Promise<void> {
  let handledDay: string | undefined;
  return async () => {
    const today = localDay(now());
    if (!enabled || handledDay === today) return;
    handledDay = today;
    const client = "desktop";
    const outcome = await send({
      env,
      source: client,
      client,
      version,
      now,
      internalBuild: !official,
    });
    const isOpen = outcome === "failed" || outcome === "backing-off";
    if (isOpen && handledDay === today) handledDay = undefined;
  };
}
