import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { saveWorkspaceList } from "@quillmere/api-client/hosted-workspaces.ts";
import { localPaths } from "@quillmere/api-client/local-paths.ts";
import { markLocalPerTeam } from "@quillmere/api-client/local-routes.ts";
import {
  ensureLocalTeamWorkspace,
  localWorkspacesPath,
} from "@quillmere/api-client/local-workspaces.ts";
import { credentialsPath, writeCredentials } from "@quillmere/auth-client/credential.ts";
import { beforeEach, expect, test } from "vitest";
import { factsReader } from "./read-facts.ts";

const API = "https://api.acme.example";
const workspace = {
  slug: null,
  signIn: false,
  githubOwners: [],
  role: "org:admin",
  memberCount: null,
};

let env: Record<string, string>;
beforeEach(() => {
  env = { HOME: mkdtempSync(join(tmpdir(), "home-")), QUILLMERE_API_URL: API };
});

const read = () => factsReader(env, () => ({}));

function signIn(userId: string): void {
  const record = { issuer: API, clientId: "c", jwks: {}, lastVerifiedAt: "" };
  writeCredentials({ v: 1, userId, accessToken: "t", ...record }, credentialsPath(env));
}

function listFor(userId: string, apiUrl = API): void {
  const workspaces = [
    { ...workspace, orgId: "org_a", name: " Acme ", signIn: true },
    { ...workspace, orgId: "org_b", name: "" },
    { ...workspace, orgId: "not an org id", name: "Odd" },
    { ...workspace, orgId: "org_t", name: "", localTeam: true as const },
  ];
  saveWorkspaceList({ apiUrl, userId, workspaces }, [], env);
}

test("an empty computer knows nothing and fails nowhere", () => {
  env.QUILLMERE_API_URL = "http://api.acme.example";
  expect(read()("org_t")).toEqual({
    forced: undefined,
    localAvailable: false,
    localActive: false,
    deviceName: null,
    hostedUrl: null,
    legacyBoundUrl: null,
    machine: { capture: null, line: "not set up yet: run quillmere enable", askMoveBack: false },
    teamName: null,
    localTeam: null,
    localTeams: [],
    localWorkspace: null,
    localPerTeam: false,
    localRepositoryCounts: {},
    hostedWorkspaces: [],
  });
});

test("a device file means that Local is set up, whatever the app is pinned to", () => {
  const identity = { tenantId: "t", workspaceId: "w", principalId: "p", displayName: "Desk" };
  const { device } = localPaths(env);
  mkdirSync(dirname(device), { recursive: true });
  writeFileSync(device, JSON.stringify({ v: 1, identity }));
  env.QUILLMERE_BACKEND = "hosted";
  expect(read()(null)).toMatchObject({
    forced: "hosted",
    localAvailable: true,
    localActive: true,
    deviceName: "Desk",
  });
});

test("a person's hosted workspaces and Local teams are listed by name, else by id", () => {
  signIn("ada");
  ensureLocalTeamWorkspace({ orgId: "org_t", name: "Team" }, env);
  listFor("ada");
  expect(read()(null)).toMatchObject({
    teamName: "Acme",
    hostedWorkspaces: [
      { orgId: "org_a", name: "Acme", role: "org:admin", signIn: true },
      { orgId: "org_b", name: "org_b", role: "org:admin", signIn: false },
    ],
    localTeams: [{ orgId: "org_t", name: "Team" }],
  });
});

test.each([
  { why: "another person", list: () => listFor("ben") },
  { why: "another API", list: () => listFor("ada", "https://api.other.example") },
])("a list that was read for $why names no hosted workspace", ({ list }) => {
  signIn("ada");
  list();
  expect(read()(null).hostedWorkspaces).toEqual([]);
});

test("a list that is gone for a moment stays for the same person", () => {
  const facts = read();
  signIn("ada");
  listFor("ada");
  const { hostedWorkspaces } = facts(null);
  listFor("ben");
  expect(facts(null).hostedWorkspaces).toEqual(hostedWorkspaces);
  signIn("cleo");
  expect(facts(null).hostedWorkspaces).toEqual([]);
});

test("a Local team can be shown once it has a workspace here, and while its file is unreadable", () => {
  const facts = read();
  markLocalPerTeam(env);
  signIn("ada");
  listFor("ada");
  expect(facts("org_t")).toMatchObject({ localPerTeam: true, localWorkspace: null });
  ensureLocalTeamWorkspace({ orgId: "org_t", name: "Team" }, env);
  const team = { orgId: "org_t", name: "Team" };
  expect(facts("org_t").localWorkspace).toEqual(team);
  writeFileSync(localWorkspacesPath(env), "{");
  expect(facts("org_t")).toMatchObject({ localTeams: [team], localWorkspace: team });
  expect(read()("org_t")).toMatchObject({ localTeams: [], localWorkspace: null });
});
