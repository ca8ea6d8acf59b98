import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { OPEN_TEAM_POLICY } from "@quillmere/schema/team-policy.ts";
import { expect, onTestFinished, test } from "vitest";
import { saveTeamPolicy } from "../team/team-policies.ts";
import { publishTree } from "./publish-tree.ts";
import { teammatesIn } from "./read-teammates.ts";
import { sharedTrees } from "./shared-tree.ts";
import { newTeamKey, saveTeamKey } from "./team-key.ts";
import { teamTag } from "./team-tag.ts";
import { type MadeTeammate, MadeTeams } from "./test-teams.ts";

const TEAMS = ["org_platform", "org_second"] as const;
const [PLATFORM, SECOND] = TEAMS;
const SEED = 109;
const STEPS = 10;

function newTeams(): MadeTeams {
  const made = new MadeTeams();
  onTestFinished(() => made.remove());
  return made;
}

test("each team sees what its own workspace holds, wherever the repository saves to now", async () => {
  const made = newTeams();
  const [ana, ben, cleo] = ["Ana", "Ben", "Cleo"].map((name) => made.newPerson(name));
  if (!ana || !ben || !cleo) throw new Error("Nobody is there.");
  for (const person of [ana, ben]) person.join(PLATFORM);
  for (const person of [ana, cleo]) person.join(SECOND);
  ana.saveTo(PLATFORM);
  await ana.work("For Platform");
  await made.settle();
  expect([await ben.reads(), await cleo.reads()]).toEqual([["For Platform"], []]);

  ana.saveTo(SECOND);
  await ana.work("For Second");
  await made.settle();
  expect([await ben.reads(), await cleo.reads()]).toEqual([["For Platform"], ["For Second"]]);

  ana.saveTo(SECOND, PLATFORM);
  await ana.work("For both");
  await made.settle();
  expect(await ben.reads()).toEqual(["For Platform", "For both"]);
  expect(await cleo.reads()).toEqual(["For Second", "For both"]);
  expect(ana.computer.lines).toEqual([]);
});

test.each([
  { hasRelay: true, told: "It comes by itself" },
  { hasRelay: false, told: "Ask a teammate for it" },
])("whoever lacks a team's key is told how it comes ($told)", async ({ hasRelay, told }) => {
  const made = newTeams();
  const [ana, ben] = [made.newPerson("Ana"), made.newPerson("Ben")];
  for (const person of [ana, ben]) {
    person.join(PLATFORM);
    person.saveTo(PLATFORM);
  }
  await ben.work("Tides");
  await ben.publish();
  const { env, repository } = ana.computer;
  saveTeamPolicy(PLATFORM, OPEN_TEAM_POLICY, env, { hasRelay });
  const { error } = await teammatesIn(repository, { env, fetch: true });
  expect(error).toContain(told);
});

test.each([
  { keys: "travel by themselves", hasRelay: true },
  { keys: "go by hand", hasRelay: false },
])("where keys $keys, what an earlier version shared stays with its team", async ({ hasRelay }) => {
  const made = newTeams();
  const [ana, ben] = [made.newPerson("Ana"), made.newPerson("Ben")];
  const { env, repository: root } = ana.computer;
  const key = newTeamKey("harbor");
  for (const { computer } of [ana, ben]) saveTeamKey(key, computer.env);
  for (const person of [ana, ben]) person.join(PLATFORM);
  ana.join(SECOND);
  for (const orgId of TEAMS) saveTeamPolicy(orgId, OPEN_TEAM_POLICY, env, { hasRelay });
  ana.saveTo(PLATFORM);
  await ana.work("For Platform");
  ana.computer.now = Date.now() + 60_000;
  ana.saveTo(SECOND);
  await ana.work("For Second");
  // All that the earlier version left: one list, sealed with a key that people of both teams may have.
  const owner = readDeviceConfig(env)?.identity.principalId ?? "";
  const index = { v: 1, by: "Ana", repository: "", sessions: [] };
  const nothing = { previous: undefined, kept: [], items: new Map() };
  await publishTree({ root, env }, { kind: "sessions", owner, key, index, ...nothing });

  await ana.publish();
  if (hasRelay) await made.settle();
  expect(await ben.reads()).toEqual(["For Platform"]);
  expect(await ben.strangersOpened()).toEqual([]);
  const trees = await sharedTrees({ root, env }, "sessions");
  expect(trees.some(({ keyId }) => keyId === key.name)).toBe(!hasRelay);
  expect(trees.map(({ team }) => team).toSorted()).toEqual(
    TEAMS.map((orgId) => teamTag(orgId)).toSorted(),
  );
});

interface MadeSession {
  by: MadeTeammate;
  id: string;
  title: string;
  /** The workspaces that have it. */
  savedTo: (string | null)[];
  /** The teams that got it: its person was on them, then or later. */
  heldBy: Set<string>;
}

test("whatever people join, leave, tick and hide, each opens what their teams hold", async () => {
  const random = chance(SEED);
  const upTo = (count: number) => Math.floor(random() * count);
  const made = newTeams();
  const people = ["Ana", "Ben", "Cleo"].map((name) => made.newPerson(name));
  const [ana] = people;
  // She stays on both teams, and has every key.
  for (const orgId of TEAMS) ana?.join(orgId);
  const steps: string[] = [`Seed ${SEED}`];
  let sessions: MadeSession[] = [];

  const change = async (person: MadeTeammate, orgId: string) => {
    const kind = upTo(5);
    if (kind < 2 && person !== ana) {
      const isOn = person.teams.has(orgId);
      steps.push(`${person.name} ${isOn ? "leaves" : "joins"} ${orgId}`);
      return isOn ? person.leave(orgId) : person.join(orgId);
    }
    if (kind < 4) {
      const places = [...person.teams.keys(), null].filter(() => upTo(3) > 0);
      steps.push(`${person.name} ticks ${places}`);
      return places.length > 0 && person.saveTo(...places);
    }
    const hidden = sessions.find(({ by }) => by === person);
    steps.push(`${person.name} hides ${hidden?.title}`);
    sessions = sessions.filter((one) => one !== hidden);
    return hidden && person.hide(hidden.id);
  };

  for (let step = 0; step < STEPS; step += 1) {
    const person = people[upTo(3)];
    if (!person) continue;
    await change(person, TEAMS[upTo(2)] ?? "");
    const title = `Session ${step}`;
    const { id, workspaces } = await person.work(title);
    steps.push(`${person.name} works in ${title}`);
    sessions.push({ by: person, id, title, savedTo: workspaces, heldBy: new Set() });
    for (const { by, savedTo, heldBy } of sessions) {
      for (const orgId of by.teams.keys()) if (savedTo.includes(orgId)) heldBy.add(orgId);
    }
    await made.settle();
    for (const reader of people) {
      const isHeld = ({ by, heldBy }: MadeSession) =>
        by !== reader && [...heldBy].some((orgId) => reader.teams.has(orgId));
      const titles = sessions.filter(isHeld).map((one) => one.title);
      const story = `${reader.name}: ${steps.join("; ")}`;
      expect(await reader.reads(), story).toEqual(titles.toSorted());
      expect(await reader.strangersOpened(), story).toEqual([]);
    }
    expect(people.flatMap(({ computer }) => computer.lines)).toEqual([]);
  }
});

/** Numbers from 0 to 1, the same for the same seed. */
function chance(seed: number): () => number {
  let state = seed * 7919;
  return () => {
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
