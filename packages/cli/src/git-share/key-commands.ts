import { LocalTeamError, localTeamCall } from "@quillmere/api-client/daemon-actions.ts";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import { localRouteOfRoot } from "@quillmere/api-client/local-routes.ts";
import { agreeToKey } from "@quillmere/api-client/sharing-answers.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { commitAsPerson, git, gitText } from "@quillmere/computer/git/git.ts";
import { findGitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import { noteGivenKey, teamOfKey } from "@quillmere/daemon/git-share/key-teams.ts";
import { teammatesIn } from "@quillmere/daemon/git-share/read-teammates.ts";
import {
  CONFIG_FILE,
  repositoryKeyName,
  writeRepositoryKeyName,
} from "@quillmere/daemon/git-share/repository-config.ts";
import { teamKeyOf } from "@quillmere/daemon/git-share/repository-key.ts";
import { keyToLeave } from "@quillmere/daemon/git-share/sealing-key.ts";
import { teamOfRepository } from "@quillmere/daemon/git-share/shared-workspaces.ts";
import {
  heldKeyNames,
  isKeyName,
  keyText,
  newTeamKey,
  parseKeyText,
  readTeamKey,
  saveTeamKey,
} from "@quillmere/daemon/git-share/team-key.ts";
import { messageOf, plural } from "@quillmere/schema/words.ts";
import { askedLine, isAgreed } from "../agreement.ts";
import { readArguments } from "../arguments.ts";
import { answer, type Command, type Surroundings } from "../command.ts";
import { checkoutHere, repositoryHere } from "../repository-here.ts";

const COMMIT_MS = 60_000;
const SENDERS_MS = 5_000;

export const listKeys: Command = async (surroundings) => {
  const { env, cwd, args } = surroundings;
  readArguments(args, { verb: "memory key list" });
  const keys = heldKeyNames(env);
  const root = await findGitCheckoutRoot(cwd);
  const repo = root && (await repositoryKeyState(root, env));
  const sentences = keys.length > 0 ? keys : ["No team key is on this computer yet."];
  const used = repo ? [usedKeySentence(repo)] : [];
  answer(surroundings, { keys, ...(repo && { repo }) }, [...sentences, ...used]);
};

function usedKeySentence({ key, status }: { key: string | null; status: string }): string {
  const which = key === null ? "" : `, ${key},`;
  switch (status) {
    case "none":
      return "This repository uses no team key yet.";
    case "held":
      return `This repository uses ${key}.`;
    case "waiting":
      return "The team key of this repository is not here yet. A teammate's computer sends it by itself.";
    default:
      return `The team key of this repository${which} is not on this computer. Ask a teammate for it.`;
  }
}

async function repositoryKeyState(root: string, env: Environment) {
  const remote =
    (await gitText({ folder: root, env }, "remote", "get-url", "origin")) !== undefined;
  const known = await teamKeyOf({ root, env });
  const held = known?.key !== undefined;
  const senders = known && !held ? await possibleSenders(root, env) : undefined;
  const missing = senders ? "waiting" : "by_hand";
  // Anybody who can push can write down the name of a key that is not here, but in the repository's settings.
  const isNamed = held || known?.name === repositoryKeyName(root);
  const name = (isNamed && known?.name) || null;
  return {
    key: name,
    held,
    remote,
    status: !known ? "none" : held ? "held" : missing,
    keyId: name,
    // Nobody knows who made a key before it is here.
    madeBy: null,
    online: senders?.online ?? null,
    offline: senders?.offline ?? null,
  };
}

/**
 * How many teammates' computers could send a missing key by themselves, where that is known already.
 * People hand on the key that a repository's settings name, and each one where there is no relay.
 */
async function possibleSenders(root: string, env: Environment) {
  if (repositoryKeyName(root)) return undefined;
  const workspace = localRouteOfRoot(root, env).orgId;
  return localTeamCall("devices", {}, { env, workspace, timeoutMs: SENDERS_MS }).catch((error) => {
    const isOnItsWay = error instanceof LocalTeamError && error.code === "unavailable";
    return isOnItsWay ? { online: null, offline: null } : undefined;
  });
}

export const newKey: Command = async (surroundings) => {
  const { env, args, json, note } = surroundings;
  const form = { verb: "memory key new", values: ["a name"], isFreeText: true };
  const name = checkedName(readArguments(args, form).values[0]);
  if (readTeamKey(name, env)) {
    throw new Error(`A team key called ${name} is on this computer already, so none was made.`);
  }
  const key = newTeamKey(name);
  saveTeamKey(key, env);
  const notice =
    "Give this key only to people who may read what the team shares. Whoever has it can read it.";
  answer(surroundings, { key: keyText(key), id: name, notice }, [keyText(key)]);
  // The key alone can go into a file, which "memory key add" reads.
  if (!json) note(notice);
};

/** The key comes on standard input: an argument list can be read by every other program. */
export const addKey: Command = async (surroundings) => {
  const { env, cwd, args, isTerminal, readInput } = surroundings;
  const [source] = readArguments(args, { verb: "memory key add", values: ["-"] }).values;
  if (source !== "-") {
    throw new Error(
      "Give the key on standard input, not as an argument: quillmere memory key add -",
    );
  }
  const given = isTerminal ? askedLine("Paste the team key, then press Enter: ") : readInput();
  const key = parseKeyText(await given);
  saveTeamKey(key, env);
  noteGivenKey(key.name, env);
  const here = await findGitCheckoutRoot(cwd);
  const shared = await openedBy(key.name, here ? [here] : readEnabledRoots(env), env);
  answer(surroundings, { id: key.name, shared }, [`Added the team key ${key.name}.`, ...shared]);
};

/** What the new key opens, as lines for the person. */
async function openedBy(name: string, roots: string[], env: Environment): Promise<string[]> {
  const lines = roots.map(async (root) => {
    const { repo, sessions, error } = await teammatesIn(root, { env, fetch: true });
    if ((await teamKeyOf({ root, env }))?.name !== name) return [];
    if (sessions.length > 0) {
      return [`${plural(sessions.length, "shared session")} in ${repo} can be read now.`];
    }
    return error ? [`${repo}: ${error}`] : [];
  });
  return (await Promise.all(lines)).flat();
}

export const useKey: Command = async (surroundings) => {
  const { env, args } = surroundings;
  const form = { verb: "memory key use", values: ["a name"], isFreeText: true };
  const name = checkedName(readArguments(args, form).values[0]);
  const root = await repositoryHere(surroundings);
  if (!readTeamKey(name, env)) {
    throw new Error(`No team key called ${name} is on this computer. It could not be used.`);
  }
  if ((await teamOfKey(name, { root, env })) !== teamOfRepository(root, env)) {
    throw new Error(
      `The team key ${name} could not be used: people of another team have it. Make a new one with quillmere memory key new.`,
    );
  }
  await agreeToLeave(await keyToLeave({ root, env }, name), name, surroundings);
  agreeToKey(root, name, env);
  const checkout = await checkoutHere(root, surroundings);
  const written = writeRepositoryKeyName(checkout, name);
  const { kind, lines } = await commitConfig(checkout, name, env);
  const sentences = [`${root} uses the team key ${name}.`, ...lines];
  answer(
    surroundings,
    { written: written || kind !== "unchanged", commit: { kind }, lines },
    sentences,
  );
};

/** A program asked its person before it called. */
async function agreeToLeave(
  before: string | undefined,
  name: string,
  { json, isTerminal, print }: Surroundings,
): Promise<void> {
  if (!before || json) return;
  print(`What you share here is sealed with ${before}. All of it will be sealed with ${name}, for`);
  print("everybody who has that key.");
  if (!(await isAgreed("Go on?", isTerminal))) throw new Error("The team key was not changed.");
}

/** Commits the repository's settings alone, whatever else is staged, or ignored. */
async function commitConfig(checkout: string, name: string, env: Environment) {
  const options = { folder: checkout, env, timeoutMs: COMMIT_MS };
  const isTracked = await gitText(options, "ls-files", "--", CONFIG_FILE);
  try {
    const changes = await git(options, "status", "--porcelain", "--ignored", "--", CONFIG_FILE);
    if (changes.length === 0) return { kind: "unchanged", lines: [] };
    await git(options, "add", "--force", "--", CONFIG_FILE);
    const message = `Use the team key ${name}`;
    await commitAsPerson(options, "--quiet", "--only", "-m", message, "--", CONFIG_FILE);
    return { kind: "committed", lines: ["Committed. Push it, so that your teammates use it too."] };
  } catch (error) {
    if (!isTracked) await gitText(options, "rm", "--cached", "--quiet", "--", CONFIG_FILE);
    // What git and its hooks said stands below the line that names the command.
    const [, ...said] = messageOf(error).split("\n").filter(Boolean);
    return { kind: "refused", lines: ["The change was written but not committed:", ...said] };
  }
}

/** Prints the team key for a person who hands it to a teammate. */
export const showKey: Command = async (surroundings) => {
  const { env, cwd, args } = surroundings;
  const [given] = readArguments(args, { verb: "memory key show", values: ["[name]"] }).values;
  const root = await findGitCheckoutRoot(cwd);
  const name = given ?? (root && repositoryKeyName(root)) ?? heldKeyNames(env)[0];
  const key = name && readTeamKey(name, env);
  if (!key) throw new Error("No such team key is on this computer.");
  answer(surroundings, { key: keyText(key) }, [keyText(key)]);
};

function checkedName(name = ""): string {
  const trimmed = name.trim();
  if (isKeyName(trimmed)) return trimmed;
  throw new Error("A key name is letters, digits, dot, dash or underscore, up to 64.");
}
