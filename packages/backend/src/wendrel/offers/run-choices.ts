import type { HarnessModelOption, RuntimeHarness } from "@quillmere/schema/events/runtimes.ts";
import { CLAUDE_MODELS } from "@quillmere/schema/models.ts";
import type { IssueDetail } from "@quillmere/schema/procedures/issues.ts";
import { isOnline, type RuntimeRow } from "@quillmere/schema/procedures/runtimes.ts";
import {
  repositoryIdentity,
  repositoryKey,
  sessionRepository,
} from "@quillmere/schema/repository.ts";
import { HARNESSES, harnessById } from "@quillmere/session-runtime/harnesses.ts";
import { tells } from "../reads/read.ts";
import type { Asker } from "./offer.ts";

const MOST_CHOICES = 5;

/** What the person named, in their own words. */
interface Wanted {
  where?: string;
  repository?: string;
  agent?: string;
  model?: string;
}

/** What a run can really have, with why it is that, or why it is not what was asked for. */
export interface Chosen<Value> {
  value: Value;
  reason?: string;
  problem?: string;
}

/** The one that was named, else this one, else one that is there. */
export function machineFor(
  { where: asked }: Wanted,
  machines: readonly RuntimeRow[],
  { thisRuntimeId, now }: Asker,
): Chosen<RuntimeRow | undefined> {
  const where = asked?.trim().replace(/^the /i, "");
  if (where?.toLowerCase() === "cloud") {
    return { value: undefined, problem: "Cloud runs are not available here. Pick a machine." };
  }
  const isNamed = where && !/^(this|my|here)\b/i.test(where);
  const named = isNamed ? machines.find(({ name }) => tells(where, name)) : undefined;
  if (isNamed && !named) {
    return { value: undefined, problem: `None of your machines is called ${where}.` };
  }
  const ready = machines.filter(({ accepting }) => accepting);
  const value =
    named ??
    ready.find(({ runtimeId }) => runtimeId === thisRuntimeId) ??
    ready.find((machine) => isOnline(machine, now)) ??
    ready[0];
  if (!value) {
    return {
      value,
      problem: "None of your machines takes runs. Let this one take them in Settings.",
    };
  }
  return value.accepting ? { value } : { value, problem: `${value.name} is paused.` };
}

/** The one that was named, else where the issue was worked on last, else the machine's only one. */
export function repositoryFor(
  { repository: named }: Wanted,
  machine: RuntimeRow | undefined,
  detail: Pick<IssueDetail, "issue" | "sessions"> | undefined,
  known: readonly string[],
): Chosen<string | null> {
  const checkouts = machine?.repositories ?? [];
  const has = (name: string) => checkouts.some((one) => repositoryKey(one) === repositoryKey(name));
  if (named) {
    const all = [...checkouts, ...known];
    const found =
      all.find((name) => repositoryKey(name) === repositoryKey(named)) ??
      all.find((name) => tells(named, name));
    if (!found) return { value: null, problem: `No repository here is called ${named}.` };
    if (!machine || has(found)) return { value: found };
    return { value: found, problem: `${found} is not checked out on ${machine.name}.` };
  }
  const worked = detail?.sessions.flatMap(
    ({ attributes }) => sessionRepository({ ...attributes })?.fullName ?? [],
  );
  const last = worked?.find(has);
  if (last) return { value: last, reason: `${detail?.issue.ref} was worked on in ${last} last.` };
  const [only, other] = checkouts;
  if (!only || other) return { value: null };
  return { value: only, reason: "The only repository that is checked out there." };
}

/** By last use, those that the machine has first. */
export function likelyRepositories(
  machine: RuntimeRow | undefined,
  known: readonly string[],
): string[] {
  const checkouts = new Set(machine?.repositories.map(repositoryKey));
  const isThere = (name: string) => checkouts.has(repositoryKey(name));
  const names = machine ? known.filter(isThere) : known;
  return names.flatMap((name) => repositoryIdentity(name)?.fullName ?? []).slice(0, MOST_CHOICES);
}

/** The one that was named, else the first that can start there. */
export function harnessFor({ agent }: Wanted, machine: RuntimeRow | undefined): Chosen<string> {
  const stateOf = (id: string) => machine?.harnesses.find((harness) => harness.id === id);
  const named = agent && HARNESSES.find(({ id, label }) => id === agent || tells(agent, label))?.id;
  const ready = HARNESSES.find(({ id }) => problemOf(stateOf(id)) === undefined && stateOf(id));
  const value = named || (ready?.id ?? "claude-code");
  const problem = problemOf(stateOf(value));
  if (!problem || !machine) return { value };
  return { value, problem: `${harnessById(value)?.label} ${problem} ${machine.name}.` };
}

function problemOf(harness: RuntimeHarness | undefined): string | undefined {
  if (harness?.installed === false) return "is not installed on";
  if (harness?.signedIn === false) return "is not signed in on";
  return harness?.launchable === false ? "cannot be started on" : undefined;
}

export function modelFor(
  { model: named }: Wanted,
  harness: string,
  machine: RuntimeRow | undefined,
): Chosen<HarnessModelOption | undefined> {
  const offered = machine?.harnesses.find(({ id }) => id === harness);
  const own = harness === "claude-code" || harness === "quillmere" ? CLAUDE_MODELS : [];
  const models = offered?.models ?? own;
  const value = named
    ? models.find(({ id, label }) => id === named || tells(named, label))
    : undefined;
  const isMissing = named !== undefined && !value;
  const problem = `${harnessById(harness)?.label ?? harness} does not offer the model ${named} there.`;
  return { value, ...(isMissing && { problem }) };
}
