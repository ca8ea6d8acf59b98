import { randomBytes, randomUUID } from "node:crypto";
import { machineClient } from "@quillmere/api-client/machine-client.ts";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { Person } from "./directory.ts";
import { assistantFor } from "./model/assistant-for.ts";
import { SCRIPTED_KEY, ScriptedModel } from "./model/scripted-model.ts";
import { HostedService } from "./service.ts";
import { signIn } from "./signed-in.ts";
import { apiOf, homeOf } from "./test-clients.ts";
import { SCRIPTED_LINEAR_KEY } from "./trackers/scripted-tracker.ts";

let service: HostedService;
beforeAll(async () => {
  service = await HostedService.start({ hasRelay: true });
});
afterAll(() => service.stop());

const machineOf = (person: Person) => machineClient(homeOf(person, service));

test("a person reaches their workspace's procedures with their sign-in", async () => {
  const ana = service.directory.addPerson("Ana");
  service.directory.addWorkspace("Harbor", [ana]);
  expect(await apiOf(ana, service).query("terminal.me")).toEqual({
    id: ana.principalId,
    name: "Ana",
  });
  expect(service.backendFaults).toEqual([]);
});

test("people see their workspaces, invite others and learn who is there", async () => {
  const { directory } = service;
  const [cleo, dan] = [directory.addPerson("Cleo"), directory.addPerson("Dan")];
  const harbor = directory.addWorkspace("Harbor Two", [cleo, dan], { githubOwners: ["harbor"] });
  const pier = directory.addWorkspace("Pier", [cleo]);
  const [asCleo, asDan] = [apiOf(cleo, service), apiOf(dan, service)];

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
  directory.addWorkspace("Home", [gus]);
  const { orgId } = await machineOf(gus).mutate("localTeams.create", { name: "Tide" });
  await apiOf(gus, service).forWorkspace(orgId).mutate("workspace.invite", { email: hana.email });
  const asHana = apiOf(hana, service);
  const { invitations } = await machineOf(hana).query("localTeams.invited");
  expect(invitations).toMatchObject([{ orgId, team: "Tide" }]);
  const invitationId = invitations[0]?.id ?? "";
  await machineOf(hana).mutate("localTeams.accept", { invitationId });
  expect(directory.workspace(orgId)?.members.map(({ userId }) => userId)).toEqual([
    gus.userId,
    hana.userId,
  ]);
  const { workspaces } = await apiOf(hana, service).query("principals.workspaces", {});
  expect(workspaces).toMatchObject([{ orgId, localTeam: true }]);
  // Her sign-in is from before she was in any workspace.
  const device = { deviceId: randomUUID(), publicKey: randomBytes(32).toString("base64url") };
  await asHana.mutate("devices.register", device);
  const team = directory.workspace(orgId) ?? expect.fail("The team is gone.");
  expect((await service.relay?.teams.read(team))?.roster.devices).toMatchObject([device]);
});

test("whoever is taken out of a workspace hears no more of it, and keeps their name there", async () => {
  const { directory } = service;
  const [ida, jon] = [directory.addPerson("Ida"), directory.addPerson("Jon")];
  const workspace = directory.addWorkspace("Quay", [ida, jon]);
  vi.useFakeTimers({ toFake: ["setInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const listen = async (person: Person) => {
    const api = apiOf(person, service);
    const { ticket } = await api.mutate("realtime.ticket", { channel: "workspace" });
    const { body } = await fetch(`${service.url}/realtime/stream?ticket=${ticket}`);
    return body?.pipeThrough(new TextDecoderStream()).getReader();
  };
  const [hers, his] = [await listen(ida), await listen(jon)];
  directory.leave(workspace, jon.userId);
  const people = await apiOf(ida, service).query("principals.list");
  expect(people).toMatchObject([{ displayName: "Ida" }, { displayName: "Jon", member: false }]);
  vi.advanceTimersByTime(15_000);
  expect(await his?.read()).toMatchObject({ value: ":\n\n" });
  expect(await his?.read()).toEqual({ done: true });
  vi.advanceTimersByTime(15_000);
  expect([await hers?.read(), (await hers?.read())?.done]).toEqual([expect.anything(), false]);
  await hers?.cancel();
});

test("the assistant answers on the service's model, or on a key that the workspace brought", async () => {
  const model = new ScriptedModel((request) => assistantFor(request) ?? {});
  const url = await model.start();
  const env = { QUILLMERE_ANTHROPIC_URL: url, QUILLMERE_ANTHROPIC_API_KEY: "sk-expired" };
  const own = await HostedService.start({ env });
  try {
    const [ana, ben] = [own.directory.addPerson("Ana"), own.directory.addPerson("Ben")];
    own.directory.addWorkspace("Harbor", [ana, ben]);
    const [asAna, asBen] = [apiOf(ana, own), apiOf(ben, own)];
    const { accessToken } = signIn(own, homeOf(ben, own), ben);
    const ask = async (token = accessToken) => {
      const response = await fetch(`${own.url}/wendrel/turn`, {
        method: "POST",
        headers: { authorization: `Bearer ${token}` },
        body: JSON.stringify({ question: "Catch me up", accepts: [] }),
      });
      return { status: response.status, text: await response.text() };
    };
    expect((await ask("nobody")).status).toBe(401);
    expect((await ask()).text).toContain("does not accept this key");
    const key = { provider: "anthropic", key: SCRIPTED_KEY } as const;
    await expect(asBen.mutate("modelKeys.add", key)).rejects.toThrow("Only an admin");
    await asAna.mutate("modelKeys.add", key);
    expect(await asBen.query("modelKeys.status")).toMatchObject({
      anthropic: { connected: true, hint: "…pted", addedBy: { name: "Ana" } },
      claudeSource: { effective: "anthropic", preference: null },
    });
    const answer = await ask();
    expect(answer.text.trim().split("\n").at(-1)).toMatch(/^{"type":"done"/);
    await asAna.mutate("modelKeys.setPreference", { claudeSource: "platform" });
    expect((await ask()).text).toContain("does not accept this key");
    expect(own.backendFaults).toEqual([]);
  } finally {
    await own.stop();
    model.stop();
  }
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

test("it plays the code host and a tracker", async () => {
  const own = await HostedService.start();
  try {
    const ana = own.directory.addPerson("Ana");
    own.directory.addWorkspace("Harbor", [ana]);
    const asAna = apiOf(ana, own);
    const form = new URLSearchParams({ place: "0", repositories: "harbor/ledger harbor/app" });
    await fetch(`${own.url}/settings/integrations`, { method: "POST", body: form });
    expect(await asAna.query("github.status")).toMatchObject({
      contents: "write",
      installations: [{ account: { login: "harbor" } }],
      repositories: [
        { fullName: "harbor/app", connected: true },
        { fullName: "harbor/ledger", connected: true },
      ],
    });

    const connect = (credential: string) =>
      asAna.mutate("integrations.connect", { provider: "linear", credential });
    await expect(connect("wrong")).rejects.toThrow("Linear did not accept that key.");
    await connect(SCRIPTED_LINEAR_KEY);
    await expect
      .poll(async () => (await asAna.query("integrations.list"))[0]?.status)
      .toMatchObject({ running: false, ok: true, itemsCreated: 5 });
    const { issues } = await asAna.query("issues.list");
    expect(issues).toHaveLength(5);
    expect(await asAna.query("workspace.setup")).toMatchObject({
      github: { connectedRepositories: 2, installations: ["harbor"], unavailableReason: null },
      linear: { connected: true, account: "Harbor", available: true },
    });
    await asAna.mutate("integrations.disconnect", { provider: "linear" });
    expect(await asAna.query("integrations.list")).toMatchObject([
      { id: "linear", connected: false },
      { id: "jira", connected: false },
    ]);
    expect(own.backendFaults).toEqual([]);
  } finally {
    await own.stop();
  }
});
