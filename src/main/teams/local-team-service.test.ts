import { randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { ensureDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { teamMembersCachePath } from "@quillmere/api-client/team-members.ts";
import type { Person } from "@quillmere/hosted/directory.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { MadeTool, refuses, says } from "../cli/test-tool.ts";
import { LocalTeamService } from "./local-team-service.ts";
import type { SelectedTeam } from "./local-team-view.ts";

let service: HostedService;
let ana: Person;
let ben: Person;
const homes: TestHome[] = [];

beforeAll(async () => {
  service = await HostedService.start();
  ana = service.directory.addPerson("Ana");
  ben = service.directory.addPerson("Ben");
  service.directory.addWorkspace("Harbor", [ana, ben]);
});
afterAll(() => service.stop());
afterEach(() => {
  for (const home of homes.splice(0)) home.remove();
});

/** The service on a computer of its own, with everything that it told the shell. */
function computerOf(person: Person | undefined, tool?: MadeTool) {
  const home = new TestHome();
  homes.push(home);
  home.env.QUILLMERE_API_URL = service.url;
  if (person) signIn(service, home.env, person);
  const shell = { selected: undefined as SelectedTeam, told: [] as string[] };
  const teams = new LocalTeamService({
    cli: () => tool?.command ?? home.tool,
    env: home.env,
    selected: () => shell.selected,
    select: (orgId) => {
      shell.told.push(`show ${orgId}`);
      if (shell.selected !== undefined) shell.selected = orgId;
    },
    onChange: () => shell.told.push("changed"),
  });
  return { home, shell, teams };
}

test("a team is made, renamed and joined by whoever is invited", async () => {
  const { teams, shell } = computerOf(ana);
  const made = await teams.create("  Night   crew ");
  expect(made).toMatchObject({
    ok: true,
    message: "Made Night crew, with you as its admin. This Mac uses it now.",
    view: { signedIn: true, team: { name: "Night crew", admin: true, members: 1 } },
  });
  const orgId = made.ok ? made.view.team?.orgId : undefined;
  expect(shell.told).toEqual(["changed", `show ${orgId}`]);
  expect(await teams.rename("-x")).toMatchObject({ message: "Renamed to -x." });

  expect(await teams.invite(` ${ben.email} `)).toMatchObject({
    message: `Invited ${ben.email}. They get an email from Quillmere with a link to join.`,
  });
  const invitation = { id: expect.any(String), email: ben.email };
  expect(await teams.invitations()).toMatchObject({ ok: true, invitations: [invitation] });

  const other = computerOf(ben);
  const waiting = await other.teams.invited();
  expect(waiting).toMatchObject({ ok: true, invitations: [{ ...invitation, orgId, team: "-x" }] });
  const id = waiting.ok ? waiting.invitations[0]?.id : undefined;
  expect(await other.teams.accept(id)).toMatchObject({
    message: "You joined -x.",
    view: { team: { orgId, name: "-x", admin: false } },
  });
  expect((await teams.fresh()).team).toMatchObject({ members: 2 });
  expect(await teams.use(orgId)).toMatchObject({ message: "This Mac uses -x now." });
});

test("what acts on a team names the one in view, and never Personal", async () => {
  const tool = new MadeTool({});
  tool.answer({
    "team rename": says({ v: 1, team: { name: "Tides" }, switcherUpdated: false }),
    "team create": says({ v: 1, team: { name: "Atlas" } }),
    "team revoke": refuses("Error: Only an admin can do that."),
  });
  const { teams, shell, home } = computerOf(ana, tool);
  const ran = () => tool.takeRuns().map(([cwd, ...args]) => [cwd, args]);
  await teams.rename("Tides");
  expect(ran()).toEqual([[home.path, ["team", "rename", "Tides", "--json"]]]);

  shell.selected = "org_tides";
  expect(await teams.rename("Tides")).toMatchObject({
    message:
      "Renamed to Tides in Quillmere. Sign-in has not taken the new name yet, so some screens may show the old one for now.",
    view: { team: { orgId: "org_tides", name: "org_tides", admin: false, members: null } },
  });
  expect(ran()).toEqual([
    [home.path, ["team", "rename", "--team", "org_tides", "Tides", "--json"]],
  ]);
  shell.told = [];
  expect(await teams.revoke("inv_1")).toEqual({
    ok: false,
    message: "Only an admin can do that.",
  });
  expect(shell.told).toEqual([]);

  shell.selected = null;
  tool.takeRuns();
  for (const refused of [teams.rename("Tides"), teams.invite("a@b.example"), teams.invitations()]) {
    expect(await refused).toEqual({
      ok: false,
      message: "Personal is just you. Open one of your Local teams in the workspace menu first.",
    });
  }
  expect(tool.takeRuns()).toEqual([]);
  expect(await teams.create("Atlas")).toMatchObject({ ok: true, view: { team: null } });
  expect(shell.told).toEqual(["changed"]);
  tool.remove();
});

test("input that is not what it should be runs nothing", async () => {
  const { teams, home } = computerOf(ana);
  const gone = new LocalTeamService({
    cli: () => ({ ...home.tool, command: "/gone" }),
    env: home.env,
    selected: () => undefined,
    select: () => {},
    onChange: () => {},
  });
  const name = "Give the team a name of 1 to 80 characters.";
  const email = "That does not look like an email address.";
  const refusals = [
    [gone.create(" \n "), name],
    [gone.rename("x".repeat(81)), name],
    [gone.use("org_a/b"), "That is not one of your Local teams."],
    [gone.invite("ana@localhost"), email],
    [gone.invite(`${"a".repeat(311)}@b.example`), email],
    [gone.revoke("../x"), "That invitation could not be found."],
    [gone.accept(7), "That invitation could not be found."],
  ] as const;
  for (const [refusal, message] of refusals) expect(await refusal).toEqual({ ok: false, message });
  expect(teams.members()).toBeNull();
});

test("signed out there are no teams and no invitations", async () => {
  const { teams, shell } = computerOf(undefined);
  const view = { signedIn: false, team: null, teams: [] };
  expect(await teams.fresh()).toEqual(view);
  expect(shell.told).toEqual(["changed"]);
  expect(await teams.invited()).toEqual({ ok: true, invitations: [] });
});

/** What the daemon writes of a team that it read for Ana. */
function writeMembers(orgId: string, home: TestHome, more: object = {}): void {
  const cache = {
    v: 1,
    orgId,
    fetchedAt: "2026-12-01T08:00:00.000Z",
    readAs: ana.userId,
    admin: false,
    members: [{ userId: "user_ben", name: "Ben" }],
    invitations: [{ id: "inv_1", email: "cleo@example.com" }],
    ...more,
  };
  const file = teamMembersCachePath(orgId, home.env);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(cache));
}

test("members are those that the daemon read for this person", () => {
  const { teams, shell, home } = computerOf(ana);
  shell.selected = "org_tides";
  writeMembers("org_tides", home);
  expect(teams.members()).toMatchObject({
    orgId: "org_tides",
    members: [{ name: "Ben", role: "member" }],
    invitations: null,
  });
  writeMembers("org_tides", home, { readAs: "user_other" });
  expect(teams.members()).toBeNull();
});

test("while Local is one place, the person is on the team under the id of their work there", async () => {
  const { teams, home } = computerOf(ana);
  await teams.create("Tides");
  const orgId = teams.view().team?.orgId ?? "";
  const { principalId } = ensureDeviceConfig("mini", home.env).identity;
  const [ofTeam, ofBen] = [randomUUID(), randomUUID()];
  const members = [
    { userId: ana.userId, name: "Ana", principalId: ofTeam },
    { userId: ben.userId, name: "Ben", principalId: ofBen },
  ];
  writeMembers(orgId, home, { members });
  expect(teams.members()?.members).toMatchObject([{ principalId }, { principalId: ofBen }]);
});
