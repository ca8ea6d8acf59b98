import { signedInUser } from "@quillmere/auth-client/credential.ts";
import { findTeammate } from "@quillmere/daemon/team/find-teammate.ts";
import { teamsOf } from "@quillmere/daemon/team/team-people.ts";
import { readWatchers, saveWatcher, type WatcherRight } from "@quillmere/daemon/team/watchers.ts";
import { readArguments, unknownWord } from "../arguments.ts";
import { answer, type Command, type Surroundings } from "../command.ts";
import { SIGNED_OUT } from "../words.ts";

const MAY: Readonly<Record<WatcherRight, string>> = {
  none: "may not join your live sessions",
  watch: "may follow your live sessions",
  steer: "may follow and steer your live sessions",
};

/** Who may join this person's live sessions. The daemon asks this list before it lets anybody in. */
export const watchers: Command = async (surroundings) => {
  const { env, args } = surroundings;
  const [what, ...more] = args;
  // A name has several words, and nobody thinks of quoting it.
  const name = more.filter((word) => !word.startsWith("--")).join(" ");
  const options = more.filter((word) => word.startsWith("--"));
  const form = {
    verb: "team watchers",
    values: ["[allow or deny]", "[a name]"],
    flags: ["steer"] as const,
  };
  const { flags } = readArguments(
    [what, ...options].filter((word) => word !== undefined),
    form,
  );
  if (what === "allow" || what === "deny") {
    if (name === "") throw new Error(`quillmere team watchers ${what} needs a name.`);
    const right = what === "deny" ? "none" : flags.has("steer") ? "steer" : "watch";
    const person = await teammate(name, surroundings);
    saveWatcher({ userId: person.userId, name: person.name, right }, env);
  } else if (what !== undefined) {
    throw unknownWord("team watchers", what);
  }
  const people = readWatchers(env).map((watcher) => ({ name: watcher.name, right: watcher.right }));
  answer(surroundings, { watchers: people }, [
    ...people.map((person) => `${person.name} ${MAY[person.right]}.`),
    "Everybody else on your teams may follow the sessions that you share, and steer none.",
  ]);
};

async function teammate(name: string, { env, now }: Surroundings) {
  const userId = signedInUser(env);
  if (!userId) throw new Error(SIGNED_OUT);
  const teams = teamsOf(env, userId).map((orgId) => ({ env, orgId, userId }));
  const found = await findTeammate(name, teams, now);
  if (!found) throw new Error(`Nobody on your teams is called ${name}.`);
  return found;
}
