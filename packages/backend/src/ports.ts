import type { AttentionPresence } from "@quillmere/schema/attention.ts";
import type { ClaudeSourcePreference } from "@quillmere/schema/events/models.ts";
import type { CliConfig } from "@quillmere/schema/procedures/auth.ts";
import type { PathAnswer, PathInput } from "@quillmere/schema/procedures/contract.ts";
import type { ModelKeys } from "./model/model-keys.ts";
import type { ModelPort } from "./model/model-port.ts";
import type { Caller, Workspace } from "./read-context.ts";
import { hostedOnly } from "./refusal.ts";
import type { Procedures } from "./routers/procedures.ts";
import type { CloudRuns } from "./runs/cloud-runs.ts";
import type { Trackers } from "./trackers/trackers.ts";

/** Procedures about accounts, memberships and invitations, which are no part of a store. */
type MembershipPath =
  | "localTeams.accept"
  | "localTeams.create"
  | "localTeams.invited"
  | "principals.workspaces"
  | "workspace.invite"
  | "workspace.members"
  | "workspace.rename"
  | "workspace.revokeInvitation";

/** Answers with a `Refusal` where the caller lacks the right. */
export type Memberships = {
  [Path in MembershipPath]: (
    input: PathInput<Procedures, Path>,
    from: { caller: Caller; workspace: Workspace },
  ) => PathAnswer<Procedures, Path> | Promise<PathAnswer<Procedures, Path>>;
};

/**
 * The world outside the store, as the program that serves it hands it in. Where a port is missing, the
 * procedures that need it refuse with a sentence that says so.
 */
export interface Ports {
  clock(): number;
  /** How clients sign in with the hosted service. */
  signIn?: CliConfig;
  /** Who belongs where; only a hosted service knows. */
  memberships?: Memberships;
  /** The language models of a workspace. `source` says whose key a hosted one uses. */
  model?(workspace: Workspace, source?: ClaudeSourcePreference): ModelPort;
  modelKeys?: ModelKeys;
  trackers?: Trackers;
  cloudRuns?: CloudRuns;
  /** The text of a git object in a repository of this computer. */
  readBlob?(root: string, objectId: string): Promise<string | undefined>;
  /** What the computers of a workspace's other members last told of their sessions. */
  teammates?(workspace: Workspace): AttentionPresence[];
}

/** Refuses where no hosted service answers for memberships. */
export function membershipsOf({ memberships }: Ports): Memberships {
  if (!memberships) throw hostedOnly();
  return memberships;
}
