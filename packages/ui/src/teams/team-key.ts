import type { RepositoryKeyState } from "@quillmere/schema/bridge/team-keys.ts";
import type { TeamKeyState } from "@quillmere/schema/setup-checklist.ts";
import { plural } from "@quillmere/schema/words.ts";

type KeyFacts = Pick<RepositoryKeyState, "keyStatus" | "key" | "held">;

/** Where a repository's team key stands. An older tool only says which key it names. */
export function keyStatusOf({ keyStatus, key, held }: KeyFacts): TeamKeyState {
  if (keyStatus) return keyStatus;
  if (!key) return "none";
  return held ? "held" : "by_hand";
}

/** The same as a sentence, with the name of the repository. */
export function keyStatusLine(repository: RepositoryKeyState): string {
  const { name, error, remote, keyId, key } = repository;
  if (error) return `${name}: ${error}`;
  if (!remote) return `${name} has no git remote, so there is nothing to share through.`;
  switch (keyStatusOf(repository)) {
    case "held":
      return `${name}: the team key is on this Mac.`;
    case "none":
      return `${name}: nobody has shared here yet, so there is no team key. It is made on the first share.`;
    case "by_hand": {
      const named = keyId ?? key;
      return named
        ? `${name}: its .quillmere/config.toml names team key ${named}, which is not on this Mac. A key named there travels by hand: add it below once a teammate hands it to you.`
        : `${name}: the team key is not on this Mac. Add it below once a teammate hands it to you.`;
    }
    case "waiting":
      return `${name}: ${waitingWords(repository)}`;
  }
}

function waitingWords({ keyMadeBy, devicesOnline, devicesOffline }: RepositoryKeyState): string {
  const madeBy = keyMadeBy ? `, made by ${keyMadeBy}` : "";
  const [online, offline] = [devicesOnline ?? undefined, devicesOffline ?? undefined];
  if (online === undefined || offline === undefined) {
    return `waiting for a teammate's computer to come online and send the team key${madeBy}.`;
  }
  const waiting = `waiting for the team key${madeBy}.`;
  if (online + offline === 0) {
    return `${waiting} None of your teammates' devices is set up for the team yet.`;
  }
  if (online === 0) {
    return `waiting for a teammate's computer to come online and send the team key${madeBy}. Your teammates' ${plural(offline, "device")} ${offline === 1 ? "is" : "are"} offline, and each is asked when it comes online.`;
  }
  const more = offline === 1 ? "1 more is" : `${offline} more are`;
  const later = `; ${more} offline and asked when they come online`;
  return `${waiting} Asked your teammates' ${plural(online, "device")} online now${offline > 0 ? later : ""}.`;
}
