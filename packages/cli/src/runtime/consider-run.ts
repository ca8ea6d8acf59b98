import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { RunPlace } from "@quillmere/capture/run-place.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { RunRequestedPayload } from "@quillmere/schema/events/runtimes.ts";
import { isSkipMode, modesOf, permissionModeLine } from "@quillmere/schema/permission-modes.ts";
import type { FoundAgent } from "../agents/agents.ts";
import { shownWords } from "../runs/shown-text.ts";
import { startRun } from "../runs/start-run.ts";
import { approvalOf, readApprovals } from "./approvals.ts";
import { declineRun } from "./decline-run.ts";
import { checkoutOf } from "./machine.ts";
import { repositoriesOf } from "./place-repositories.ts";
import { startedRunLine } from "./run-lines.ts";
import type { HeldRun } from "./status-file.ts";

export interface ConsiderOptions {
  env: Environment;
  now(): number;
  /** Says what the person at the terminal can follow. */
  tell(line: string): void;
  agents: readonly FoundAgent[];
}

/** Starts a run that may start, and declines one that cannot. Answers one that waits for the person. */
export async function considerRun(
  request: RunRequestedPayload,
  place: RunPlace,
  { env, now, tell, agents }: ConsiderOptions,
): Promise<HeldRun | undefined> {
  const { harness, repository, requestId, sessionId } = request;
  const checkout = checkoutOf(repository.fullName, repositoriesOf(place, env));
  const agent = agents.find(({ id }) => id === harness);
  if (!checkout) {
    const detail = `This computer has no checkout of ${repository.fullName} that it saves.`;
    await declineRun(request, place, { reason: "no_checkout", detail }, { env, now });
    return undefined;
  }
  if (!agent?.ready) {
    const detail = agent?.missing ?? `Quillmere does not start ${agent?.label ?? harness} yet.`;
    await declineRun(request, place, { reason: "harness_missing", detail }, { env, now });
    return undefined;
  }
  const approvals = readApprovals(env);
  const approval = approvalOf(approvals, repository.fullName, harness);
  const usual = modesOf(harness)?.defaultMode ?? "default";
  const mode = request.permissionMode ?? approval?.mode ?? usual;
  const skips = isSkipMode(harness, mode);
  if (approval && (!skips || approvals.runs.includes(requestId))) {
    startRun({ place, request, checkout, mode }, env);
    tell(startedRunLine(request));
    return undefined;
  }
  const line = permissionModeLine(harness, mode);
  const prompt = shownWords(request.prompt);
  return {
    requestId,
    sessionId,
    repository: repository.fullName,
    harness,
    mode,
    ...(skips && { defaultMode: usual }),
    approved: approval !== undefined,
    skips,
    prompt,
    askedBy: readCredentials(credentialsPath(env))?.displayName,
    title: prompt.trim().split("\n")[0]?.slice(0, 120) ?? "",
    modeMeans: `${line.charAt(0).toLowerCase()}${line.slice(1)}`,
    place,
  };
}
