import { randomUUID } from "node:crypto";
import { launchedAgentStamp } from "@quillmere/schema/agent-stamp.ts";
import type { RuntimeRecord } from "@quillmere/schema/events/runtimes.ts";
import { planReviewOf } from "@quillmere/schema/models.ts";
import type { DispatchDraft } from "@quillmere/schema/procedures/sessions.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import { repositoryKey } from "@quillmere/schema/repository.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";
import type { WriteContext } from "../context.ts";
import type { ReadContext } from "../read-context.ts";
import { isOpenToEveryone, readersIn } from "../read-models/access.ts";
import { connectedRepositoryNames } from "../read-models/connected-repositories.ts";
import { type OpenItem, openItem } from "../read-models/items.ts";
import { machineOf } from "../read-models/machines.ts";
import { repositoryOfItem } from "../read-models/session-list.ts";
import { keepTyped } from "../read-models/typed-words.ts";
import { Refusal } from "../refusal.ts";
import { citedIn } from "../sessions/stored-files.ts";
import { factWithKey } from "../store/event-log.ts";

/** What a run request takes. */
export const LONGEST_PROMPT = 64_000;

/** For an agent that has no mode for planning. */
const PLAN_ONLY =
  "First write a plan of how you would do this, and stop there. Change nothing before it is approved.";

export interface RunDraft extends DispatchDraft {
  /** The agent writes a plan that a person reviews. */
  planFirst?: boolean;
}

/** Starts a session on a machine: one session for one key, however often the request comes. */
export function dispatchSession(
  context: WriteContext,
  draft: RunDraft,
): { sessionId: string; entityId: string } {
  const { sql, caller } = context;
  const key = `dispatch:${caller.principalId}:${draft.idempotencyKey}`;
  const known = factWithKey(sql, key)?.sessionId;
  if (known) return { sessionId: known, entityId: known };
  if (/^\/\S+$/.test(draft.prompt)) {
    throw new Refusal("BAD_REQUEST", "A slash command alone is not a prompt.");
  }
  if (draft.target.kind === "cloud") {
    throw new Refusal("PRECONDITION_FAILED", "Hosted runs are not available here.");
  }
  const { runtimeId } = draft.target;
  const machine = readyMachine(context, runtimeId, draft.harness);
  const issue = draft.issueRef ? issueOf(context, draft.issueRef) : undefined;
  const repository = checkoutOn(context, machine, draft);
  const sessionId = randomUUID();
  const title = redacted(issue?.title ?? draft.prompt.split("\n")[0] ?? "");
  const agent = harnessById(draft.harness)?.agentStamp ?? launchedAgentStamp(draft.harness);
  context.append(
    "quillmere.session.created",
    { sessionId, title: title.slice(0, 120), agent },
    { key },
  );
  if (issue) {
    const link = { itemId: issue.item_id, sessionId, agent };
    context.append("quillmere.item.session_linked", link);
    keepAsPrivate(context, sessionId, issue);
  }
  const isAskedToPlan = draft.planFirst && planReviewOf(draft.harness, "machine") === "asked";
  const asked = isAskedToPlan ? `${draft.prompt}\n\n${PLAN_ONLY}` : draft.prompt;
  const prompt = issue ? withIssue(asked, issue) : asked;
  const requestEventId = context.append("quillmere.session.run_requested", {
    sessionId,
    requestId: randomUUID(),
    runtimeId,
    harness: draft.harness,
    model: draft.model,
    effort: draft.effort,
    repository: { fullName: repository },
    prompt: redacted(prompt).slice(0, LONGEST_PROMPT),
    attachments: citedIn(context, draft.prompt),
    ...(draft.planFirst && { planFirst: true }),
    permissionMode: draft.permissionMode,
    ...(issue && !isOpenToEveryone(issue.open_to) && { isRestricted: true }),
  });
  keepTyped(sql, requestEventId, { prompt });
  return { sessionId, entityId: sessionId };
}

/** Where an issue was worked on last, and what a cloud run can clone: only hosted workspaces know. */
export function dispatchContext(context: ReadContext, { issueRef }: { issueRef: string }) {
  if (context.workspace.side !== "hosted") return { repository: null, connectedRepositories: [] };
  const fullName = repositoryOfItem(context, issueRef);
  return {
    repository: fullName ? { fullName } : null,
    connectedRepositories: connectedRepositoryNames(context.sql),
  };
}

/** An offline machine is fine: the run waits for it. What it said nothing about may be tried. */
function readyMachine(context: WriteContext, runtimeId: string, harness: string): RuntimeRecord {
  const machine = machineOf(context.sql, context.caller.principalId, runtimeId);
  if (!machine) throw new Refusal("NOT_FOUND", "That machine is not available to you.");
  const { name, accepting } = machine;
  if (!accepting) throw new Refusal("PRECONDITION_FAILED", `${name} is paused.`);
  const known = machine.harnesses.find(({ id }) => id === harness);
  const problem =
    (known?.installed === false && "is not installed on") ||
    (known?.signedIn === false && "is not signed in on") ||
    (known?.launchable === false && "cannot be started on");
  if (problem) {
    throw new Refusal(
      "PRECONDITION_FAILED",
      `${harnessById(harness)?.label ?? harness} ${problem} ${name}.`,
    );
  }
  return machine;
}

function issueOf(context: WriteContext, entityId: string): OpenItem {
  const issue = openItem(context, entityId);
  if (!issue) throw new Refusal("NOT_FOUND", "That issue is not available to you.");
  return issue;
}

/** A session that tells what a restricted issue says is open to the same people. */
function keepAsPrivate(context: WriteContext, sessionId: string, { open_to }: OpenItem): void {
  if (isOpenToEveryone(open_to)) return;
  context.append("quillmere.session.visibility_set", { sessionId, scope: "restricted" });
  for (const principalId of readersIn(open_to)) {
    if (principalId === context.caller.principalId) continue;
    context.append("quillmere.session.access_granted", { sessionId, principalId });
  }
}

/** The repository asked for; with an issue and none, the one where the issue was worked on last. */
function checkoutOn(
  context: WriteContext,
  machine: RuntimeRecord,
  { repository, issueRef }: DispatchDraft,
): string {
  const has = (name: string) =>
    machine.repositories.some((known) => repositoryKey(known) === repositoryKey(name));
  const wanted = repository?.fullName ?? (issueRef && repositoryOfItem(context, issueRef));
  const found = wanted ?? (machine.repositories.length === 1 ? machine.repositories[0] : undefined);
  if (!found) throw new Refusal("BAD_REQUEST", "Choose the repository to work in.");
  if (!has(found)) {
    throw new Refusal("PRECONDITION_FAILED", `${machine.name} has no checkout of ${found}.`);
  }
  return found;
}

/** What the issue says comes first, unless the words have it: as much of it as fits beside them. */
function withIssue(prompt: string, { ref, title, description }: OpenItem): string {
  const heading = `${ref}: ${title}`;
  const isTold = [ref, title, description?.trim() ?? ""].every((said) => prompt.includes(said));
  if (isTold || prompt.startsWith(heading)) return prompt;
  const about = description ? `${heading}\n\n${description}` : heading;
  const room = LONGEST_PROMPT - prompt.length - 2;
  return room < heading.length ? prompt : `${about.slice(0, room)}\n\n${prompt}`;
}
