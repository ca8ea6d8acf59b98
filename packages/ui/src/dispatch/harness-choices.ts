import type { RuntimeHarness } from "@quillmere/schema/events/runtimes.ts";
import {
  DISPATCH_HARNESSES,
  type DispatchHarness,
  PLANNED_HARNESSES,
} from "./dispatch-harnesses.ts";
import type { TargetOption } from "./targets.ts";

const QUILLMERE_ON_PLATFORM_KEY = "Runs on Quillmere's key, billed per use";

/** A harness as one place has it. */
export interface HarnessChoice extends Pick<DispatchHarness, "id" | "name" | "agent"> {
  state: "ready" | "not-installed" | "cannot-start" | "signed-out";
  detail?: string;
  installUrl?: string;
}

export interface HarnessChoices {
  options: readonly HarnessChoice[];
  /** What a machine has and we cannot start yet. */
  unavailable: readonly { id: string; name: string; detail: string }[];
}

export interface CloudKeyFacts {
  /** The workspace has no model key of its own, so that the cloud's calls go on ours. */
  claudeOnPlatformKey?: boolean;
}

export function harnessChoices(
  target: TargetOption | undefined,
  cloudHarnesses: readonly string[],
  { claudeOnPlatformKey = false }: CloudKeyFacts = {},
): HarnessChoices {
  if (!target) return { options: [], unavailable: [] };
  if (target.kind === "cloud") {
    const offered = DISPATCH_HARNESSES.filter(({ id }) => cloudHarnesses.includes(id));
    const detailOf = (id: string) =>
      id === "quillmere" && claudeOnPlatformKey ? QUILLMERE_ON_PLATFORM_KEY : undefined;
    const options = offered.map(({ id, name, agent }) => ({
      id,
      name,
      agent,
      state: "ready" as const,
      detail: detailOf(id),
    }));
    return { options, unavailable: [] };
  }
  const reported = target.runtime?.harnesses ?? [];
  return {
    options: DISPATCH_HARNESSES.map(({ id, name, agent, installUrl }) => {
      const found = reported.find((harness) => harness.id === id);
      return { id, name, agent, installUrl, ...stateOf(found, name, target.name) };
    }),
    unavailable: reported.flatMap(({ id, installed }) => {
      const name = installed ? PLANNED_HARNESSES.get(id) : undefined;
      return name ? [{ id, name, detail: "Quillmere cannot start it yet" }] : [];
    }),
  };
}

/** A harness that the machine said nothing of may be tried. */
function stateOf(
  found: RuntimeHarness | undefined,
  name: string,
  machine: string,
): Pick<HarnessChoice, "state" | "detail"> {
  if (!found) return { state: "ready" };
  if (!found.installed) return { state: "not-installed", detail: `Not installed on ${machine}` };
  if (found.launchable === false) {
    return { state: "cannot-start", detail: `Quillmere cannot start it on ${machine}` };
  }
  if (found.signedIn === false) {
    const detail = `Not signed in on ${machine}. Open ${name} there and sign in.`;
    return { state: "signed-out", detail };
  }
  return { state: "ready" };
}

/** The wanted harness, unless it cannot run there and another one can. */
export function pickHarness(
  { options }: HarnessChoices,
  wanted: string | undefined,
): HarnessChoice | undefined {
  const ready = options.filter(({ state }) => state === "ready");
  const from = ready.length > 0 ? ready : options;
  return from.find(({ id }) => id === wanted) ?? from[0];
}
