import { randomUUID } from "node:crypto";
import { ensureDeviceConfig } from "@quillmere/api-client/local-device.ts";
import {
  ensureLocalTeamWorkspace,
  mutateLocalWorkspaces,
} from "@quillmere/api-client/local-workspaces.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { type RunOrder, saveOrder } from "./run-order.ts";

export const HARBOR = "org_harbor";
export const SINCE = "2026-11-04T09:00:00.000Z";

/** For tests: a run that Personal sent, in a repository that also saves to the team Harbor. */
export function madeOrder(checkout: string, env: Environment): RunOrder {
  const { tenantId, workspaceId, principalId } = ensureDeviceConfig("Sam", env).identity;
  ensureLocalTeamWorkspace({ orgId: HARBOR, name: "Harbor", userId: null }, env);
  mutateLocalWorkspaces(env, (file) => {
    const workspaces = [null, HARBOR];
    const joined = { orgId: HARBOR, workspaces, added: { [HARBOR]: SINCE }, since: SINCE };
    file.repositories[checkout] = joined;
    return { write: true, result: undefined };
  });
  const request = {
    sessionId: randomUUID(),
    workspaceId,
    requestId: "r1",
    runtimeId: `rt_${"a".repeat(24)}`,
    harness: "claude-code",
    repository: { fullName: "sam/harbor-log" },
    prompt: "Begin",
  };
  const place = { backend: "local", workspace: null, tenantId, workspaceId, principalId } as const;
  const order: RunOrder = { place, request, checkout, mode: "default" };
  saveOrder(order, env);
  return order;
}
