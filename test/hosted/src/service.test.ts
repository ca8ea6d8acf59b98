import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import { machineClient } from "@quillmere/api-client/machine-client.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Person } from "./directory.ts";
import { HostedService } from "./service.ts";
import { signIn } from "./signed-in.ts";

let service: HostedService;
beforeAll(async () => {
  service = await HostedService.start();
});
afterAll(() => service.stop());

/** A computer of its own, on which the person is signed in. */
function homeOf(person: Person) {
  const env = { HOME: mkdtempSync(join(tmpdir(), "home-")) };
  signIn(service, env, person);
  return env;
}

function apiOf(person: Person) {
  const api = openHostedApi({ env: homeOf(person) });
  if (!api) throw new Error("no hosted API");
  return api.client;
}

const machineOf = (person: Person) => machineClient(homeOf(person));

test("a person reaches their workspace's procedures with their sign-in", async () => {
  const ana = service.directory.addPerson("Ana");
  service.directory.addWorkspace("Harbor", [ana]);
  expect(await apiOf(ana).query("terminal.me")).toEqual({ id: ana.principalId, name: "Ana" });
  expect(service.backendFaults).toEqual([]);
});

test("people see their workspaces, invite others and learn who is there", async () => {
  const { directory } = service;
  const [cleo, dan] = [directory.addPerson("Cleo"), directory.addPerson("Dan")];
  const harbor = directory.addWorkspace("Harbor Two", [cleo, dan], { githubOwners: ["harbor"] });
  const pier = directory.addWorkspace("Pier", [cleo]);
  const [asCleo, asDan] = [apiOf(cleo), apiOf(dan)];

  const { workspaces } = await asCleo.forWorkspace(pier.orgId).query("principals.workspaces");
  expect(workspaces).toMatchObject([
    { orgId: harbor.orgId, signIn: true, githubOwners: ["harbor"], role: "org:admin" },
    { orgId: pier.orgId, signIn: false, memberCount: 1 },
  ]);
  await asCleo.mutate("workspace.invite", { email: "eve@example.com" });
  expect(await asCleo.query("workspace.members")).toMatchObject({
    members: [{ name: "Cleo", role: "admin" }, { name: "Dan" }],
    invitations: [{ email: "eve@example.com" }],
  });
  expect(await asDan.query("workspace.members")).not.toHaveProperty("invitations");
  await expect(asDan.mutate("workspace.invite", { email: "f@g.h" })).rejects.toThrow(
    "Only the workspace's admin can invite people.",
  );
});

test("a Local team grows by invitations", async () => {
  const { directory } = service;
  const [gus, hana] = [directory.addPerson("Gus"), directory.addPerson("Hana")];
  directory.addWorkspace("Home", [gus, hana]);
  const { orgId } = await machineOf(gus).mutate("localTeams.create", { name: "Tide" });
  await apiOf(gus).forWorkspace(orgId).mutate("workspace.invite", { email: hana.email });
  const { invitations } = await machineOf(hana).query("localTeams.invited");
  expect(invitations).toMatchObject([{ orgId, team: "Tide" }]);
  const invitationId = invitations[0]?.id ?? "";
  await machineOf(hana).mutate("localTeams.accept", { invitationId });
  expect(directory.workspace(orgId)?.members.map(({ userId }) => userId)).toEqual([
    gus.userId,
    hana.userId,
  ]);
});

test("a developer can make it misbehave from outside", async () => {
  const order = (orders: unknown) =>
    fetch(`${service.url}/control`, { method: "POST", body: JSON.stringify(orders) });
  expect((await order({ faults: [{ on: "health.ping", status: 503 }] })).status).toBe(204);
  expect((await fetch(`${service.url}/trpc/health.ping`)).status).toBe(503);
  expect((await order({ faults: [] })).status).toBe(204);
  expect((await fetch(`${service.url}/trpc/health.ping`)).status).toBe(200);
  expect((await order({ faults: [{ sometimes: true }] })).status).toBe(400);
});
