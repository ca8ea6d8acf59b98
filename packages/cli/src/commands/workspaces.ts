import { knownLocalTeams, knownWorkspaces } from "@quillmere/api-client/hosted-workspaces.ts";
import { readLocalWorkspaces } from "@quillmere/api-client/local-workspaces.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import { readArguments, unknownWord } from "../arguments.ts";
import type { Command, Surroundings } from "../command.ts";
import { localWorkspace, setMembership } from "../enable/local-assignment.ts";
import { repositoryHere } from "../repository-here.ts";
import { localNames } from "../saving-place.ts";

const WHAT = "add, remove or list";

/** Changes the Local workspaces that a repository saves to, or lists all workspaces. */
export const workspaces: Command = async (surroundings) => {
  const { env, args, print } = surroundings;
  const form = { verb: "workspaces", values: [WHAT, "[workspace]"] };
  const [what, name] = readArguments(args, form).values;
  if (what === "list") return list(surroundings);
  if (what !== "add" && what !== "remove") throw unknownWord("workspaces", what);
  if (name === undefined) {
    throw new Error(`Say which workspace to ${what}. Run quillmere help workspaces.`);
  }
  const root = await repositoryHere(surroundings);
  const told = setMembership(root, localWorkspace(name, env), what === "add", surroundings);
  print(`${root} saves to ${localNames(root, env)}.`);
  if (told) print(told);
};

function list({ env, print }: Surroundings): void {
  const userId = signedInUser(env);
  print("On this computer:");
  print("  personal  Personal");
  const teams = new Map(readLocalWorkspaces(env).teams.map(({ orgId, name }) => [orgId, name]));
  for (const { orgId, name } of knownLocalTeams(env, userId)) teams.set(orgId, name);
  for (const [orgId, name] of teams) print(`  ${orgId}  ${name}`);
  const hosted = userId ? knownWorkspaces(env, userId) : [];
  if (hosted.length > 0) print("At the hosted service:");
  for (const { orgId, name } of hosted) print(`  ${orgId}  ${name}`);
}
