import { knownLocalTeams } from "@quillmere/api-client/hosted-workspaces.ts";
import { localRouteOfRoot } from "@quillmere/api-client/local-routes.ts";
import { signedInUser } from "@quillmere/auth-client/credential.ts";
import { plural } from "@quillmere/schema/words.ts";
import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";
import { openLocal } from "../local-calls.ts";
import { promotionPreview } from "../promote/preview.ts";
import { repositoryHere } from "../repository-here.ts";
import { toldTime } from "../told-time.ts";

/** Shows what a team's repository would send to the hosted service, before anything is sent. */
export const promote: Command = async ({ env, cwd, args, now, print }) => {
  readArguments(args, { verb: "promote" });
  const root = await repositoryHere({ env, cwd });
  const { orgId, name } = localRouteOfRoot(root, env);
  const local = await openLocal(env);
  const preview = await promotionPreview(root, orgId, { local, env, now });
  print(`In ${name ?? "Personal"}, this repository has:`);
  print(`  ${plural(preview.sessions, "session")}, ${preview.privateSessions} of them private`);
  print(`  ${plural(preview.events, "event")}, ${plural(preview.memories, "memory", "memories")}`);
  const { firstAt, lastAt } = preview;
  if (firstAt && lastAt) print(`  from ${toldTime(firstAt)} to ${toldTime(lastAt)}`);
  const userId = signedInUser(env);
  const team = knownLocalTeams(env, userId).find((known) => known.orgId === orgId);
  const isAdmin = userId !== undefined && team?.role === "org:admin";
  throw new Error(
    isAdmin
      ? "Nothing was sent: this service does not take promotions."
      : "Nothing was sent: only an admin of the team can promote its repositories.",
  );
};
