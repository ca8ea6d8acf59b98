import { hostedUntil } from "@quillmere/api-client/capture-moves.ts";
import { isNotWorkspaceMember } from "@quillmere/api-client/client-errors.ts";
import { knownWorkspaces } from "@quillmere/api-client/hosted-workspaces.ts";
import { PERSONAL_KEY } from "@quillmere/api-client/local-workspaces.ts";
import type { ProcedureCalls } from "@quillmere/api-client/procedure-calls.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { Contract } from "@quillmere/schema/procedures/contract.ts";
import type { SessionRow } from "@quillmere/schema/procedures/session-records.ts";
import { z } from "zod";
import { TeamList } from "../team/team-list.ts";
import { allSessions } from "../threads/all-sessions.ts";

/** What the hosted service said of a repository's sessions, once that saved to this computer. */
const Heard = z.object({
  root: z.string(),
  /** When the repository left the service. */
  until: z.string(),
  /** The sessions that were private there. */
  private: z.array(z.string()),
  /** Those that are private here too, as "<workspace> <session>": from then on their person decides anew. */
  carried: z.array(z.string()),
});
type Heard = z.infer<typeof Heard>;

const heard = new TeamList("hosted-privacy", Heard);

/** A session that began in a repository. */
interface Begun {
  sessionId: string;
  startedAt: string;
}

/**
 * Whether a session may be private because it was so on the hosted service: nobody hears of it before that
 * is known and holds here.
 */
export function awaitsPrivacy({ sessionId, startedAt }: Begun, root: string, env: Environment) {
  const until = hostedUntil(root, env);
  if (until === undefined || Date.parse(startedAt) >= Date.parse(until)) return false;
  const known = heardOf(root, until, env);
  if (!known) return true;
  const isCarried = known.carried.some((one) => one.endsWith(` ${sessionId}`));
  return known.private.includes(sessionId) && !isCarried;
}

interface Place {
  root: string;
  /** Null for Personal. */
  workspace: string | null;
  store: Pick<ProcedureCalls<Contract>, "mutate">;
  env: Environment;
}

/**
 * Makes private in a Local workspace what was private on the hosted service. Answers the sessions that
 * may be shared from there.
 */
export async function carryPrivacy(
  rows: readonly SessionRow[],
  { root, workspace, store, env }: Place,
): Promise<readonly SessionRow[]> {
  const until = hostedUntil(root, env);
  const isEarly = ({ startedAt }: SessionRow) =>
    until !== undefined && Date.parse(startedAt) < Date.parse(until);
  if (until === undefined || !rows.some(isEarly)) return rows;
  const known = heardOf(root, until, env) ?? (await hear(root, until, env));
  if (!known) return rows.filter((row) => !isEarly(row));
  const markOf = ({ sessionId }: SessionRow) => `${workspace ?? PERSONAL_KEY} ${sessionId}`;
  const hidden = rows.filter(
    (row) => known.private.includes(row.sessionId) && !known.carried.includes(markOf(row)),
  );
  for (const { sessionId } of hidden) {
    await store.mutate("sessions.setVisibility", { sessionId, scope: "restricted" });
  }
  if (hidden.length > 0)
    save({ ...known, carried: [...known.carried, ...hidden.map(markOf)] }, env);
  return rows.filter((row) => !hidden.includes(row));
}

function heardOf(root: string, until: string, env: Environment): Heard | undefined {
  return heard.read(env).find((one) => one.root === root && one.until === until);
}

function save(known: Heard, env: Environment): void {
  heard.change(env, (all) => [...all.filter(({ root }) => root !== known.root), known]);
}

/** Nothing while the service does not say. */
async function hear(root: string, until: string, env: Environment): Promise<Heard | undefined> {
  const userId = signedInUser(env);
  if (!userId) return undefined;
  const workspaces = knownWorkspaces(env, userId).map(({ orgId }) => orgId);
  try {
    const found = await Promise.all(
      (workspaces.length > 0 ? workspaces : [null]).map((orgId) => privateSessions(orgId, env)),
    );
    const known = { root, until, private: found.flat(), carried: [] };
    save(known, env);
    return known;
  } catch {
    return undefined;
  }
}

/** Of all that the person may read in a hosted workspace: null for the sign-in's own. */
async function privateSessions(workspace: string | null, env: Environment): Promise<string[]> {
  const { openHostedApi } = await import("@quillmere/api-client/hosted-api.ts");
  const api = openHostedApi({ env, workspace });
  if (!api) throw new Error("No service is known.");
  try {
    const sessions = await allSessions(api.client);
    const hidden = sessions.filter(({ visibility }) => visibility === "restricted");
    return hidden.map(({ sessionId }) => sessionId);
  } catch (error) {
    if (isNotWorkspaceMember(error)) return [];
    throw error;
  }
}
