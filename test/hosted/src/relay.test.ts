import { randomBytes, randomUUID } from "node:crypto";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import { type DeviceKey, newDeviceKey } from "@quillmere/daemon/team/relay/device-key.ts";
import { relayProof } from "@quillmere/daemon/team/relay/relay-proof.ts";
import { fetchRelayTeam } from "@quillmere/daemon/team/relay/relay-team.ts";
import type { RelayServerFrame } from "@quillmere/schema/relay/frames.ts";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Person, Workspace } from "./directory.ts";
import { HostedService } from "./service.ts";
import { signIn } from "./signed-in.ts";

const PATIENCE = { timeout: 100_000, interval: 20 };

let service: HostedService;
let team: Workspace;
let people: Person[];
beforeAll(async () => {
  service = await HostedService.start({ hasRelay: true });
  people = ["Ana", "Ben", "Cleo"].map((name) => service.directory.addPerson(name));
  team = service.directory.addWorkspace("Harbor", people, { isLocalTeam: true });
});
afterAll(() => service.stop());

interface Device {
  id: string;
  key: DeviceKey;
}

/** A person's computer, registered as at a sign-in. */
async function register(person: Person | undefined) {
  if (!person) throw new Error("Nobody is there.");
  const env = { HOME: mkdtempSync(join(tmpdir(), "home-")) };
  signIn(service, env, person);
  const device: Device = { id: randomUUID(), key: newDeviceKey() };
  const api = openHostedApi({ env })?.client;
  await api?.mutate("devices.register", { deviceId: device.id, publicKey: device.key.publicKey });
  return { env, device, revoke: () => api?.mutate("devices.revoke", { deviceId: device.id }) };
}

type FrameOf<Kind> = Extract<RelayServerFrame, { t: Kind }>;

/** Speaks to the relay frame by frame. */
async function dial() {
  const socket = new WebSocket(`${service.url.replace("http", "ws")}/relay`);
  let heard: RelayServerFrame[] = [];
  socket.addEventListener("message", ({ data }) => heard.push(JSON.parse(String(data))));
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  return {
    say: (frame: object) => socket.send(JSON.stringify(frame)),
    /** The next frame of a kind. */
    hear: <Kind extends RelayServerFrame["t"]>(kind: Kind) =>
      vi.waitFor(() => {
        const frame = heard.find((one): one is FrameOf<Kind> => one.t === kind);
        if (!frame) throw new Error(`No ${kind} among ${JSON.stringify(heard)}.`);
        heard = heard.filter((one) => one !== frame);
        return frame;
      }, PATIENCE),
    hangUp: () => socket.close(),
  };
}

type Line = Awaited<ReturnType<typeof dial>>;

async function enter(line: Line, { id: device, key }: Device) {
  line.say({ t: "hello", v: 1, team: team.tenantId, device });
  const { nonce, relayKey } = await line.hear("challenge");
  line.say({ t: "auth", proof: relayProof(key, relayKey, { team: team.tenantId, device, nonce }) });
  return line.hear("ready");
}

const id = () => randomBytes(16).toString("base64url");
function letter(from: string, to: string) {
  const index = randomBytes(8).toString("base64url");
  const between = { v: 1, id: id(), team: team.tenantId, from, to };
  return { kind: "data", ...between, receiver: index, counter: 0, body: "sealed" };
}

test("only a registered computer that proves its key comes in", async () => {
  const { device } = await register(people[0]);
  const hello = { t: "hello", v: 1, team: team.tenantId, device: device.id };
  const proof = randomBytes(32).toString("base64url");
  const envelope = letter(device.id, randomUUID());
  const mistakes = [
    { said: [{ ...hello, v: 2 }], error: { code: "version", supported: [1] } },
    { said: [{ ...hello, device: randomUUID() }], error: { code: "unknown_device" } },
    { said: [{ ...hello, team: randomUUID() }], error: { code: "unknown_device" } },
    { said: [hello, { t: "send", envelope }], error: { code: "not_ready" } },
    { said: [hello, { t: "auth", proof }], error: { code: "auth_failed" } },
    { said: [{ t: "shout" }], error: { code: "bad_frame" } },
    { said: [{ t: "ping", more: "m".repeat(300_000) }], error: { code: "too_large" } },
  ];
  for (const { said, error } of mistakes) {
    const line = await dial();
    for (const frame of said) line.say(frame);
    expect(await line.hear("error")).toEqual({ t: "error", ...error });
  }
  const line = await dial();
  expect(await enter(line, device)).toEqual({ t: "ready", online: [] });

  // Once inside, nobody becomes another device.
  const { device: his } = await register(people[1]);
  line.say({ ...hello, device: his.id });
  expect(await line.hear("error")).toMatchObject({ code: "bad_frame" });
});

test("an envelope reaches a teammate who is there, in the sender's own name only", async () => {
  const [ana, ben] = [await register(people[0]), await register(people[1])];
  const [hers, his] = [await dial(), await dial()];
  await enter(hers, ana.device);
  expect((await enter(his, ben.device)).online).toContain(ana.device.id);
  expect(await hers.hear("presence")).toMatchObject({ device: ben.device.id, state: "online" });

  const envelope = letter(ana.device.id, ben.device.id);
  hers.say({ t: "send", envelope });
  expect(await his.hear("deliver")).toEqual({ t: "deliver", envelope });
  expect(await hers.hear("accepted")).toEqual({ t: "accepted", id: envelope.id });

  const lost = letter(ana.device.id, randomUUID());
  hers.say({ t: "send", envelope: lost });
  expect(await hers.hear("undeliverable")).toMatchObject({ id: lost.id, reason: "not_in_team" });
  his.hangUp();
  expect(await hers.hear("presence")).toMatchObject({ device: ben.device.id, state: "offline" });
  hers.say({ t: "send", envelope });
  expect(await hers.hear("undeliverable")).toMatchObject({ reason: "offline" });

  hers.say({ t: "send", envelope: letter(ben.device.id, ana.device.id) });
  expect(await hers.hear("error")).toMatchObject({ code: "spoofed" });
});

test("who leaves the team or revokes a computer is out at once, and the others learn of it", async () => {
  const [ana, cleo] = [await register(people[0]), await register(people[2])];
  const [hers, old, other] = [await dial(), await dial(), await dial()];
  await enter(hers, ana.device);
  await enter(old, ana.device);
  expect(await hers.hear("error")).toMatchObject({ code: "replaced" });
  await enter(other, cleo.device);

  await ana.revoke();
  expect(await old.hear("error")).toMatchObject({ code: "revoked" });
  const source = { env: cleo.env, apiUrl: service.url, orgId: team.orgId };
  const { roster } = await fetchRelayTeam(source, AbortSignal.timeout(10_000));
  const api = openHostedApi({ env: cleo.env, workspace: team.orgId })?.client;
  const members = (await api?.query("workspace.members"))?.members;
  expect(members?.find(({ name }) => name === "Cleo")?.connected).toBe(true);
  expect(roster.devices).toContainEqual(
    expect.objectContaining({ deviceId: ana.device.id, revokedAt: expect.any(String) }),
  );
  service.directory.leave(team, people[2]?.userId ?? "");
  expect(await other.hear("error")).toMatchObject({ code: "unknown_device" });
  await expect(fetchRelayTeam(source, AbortSignal.timeout(10_000))).rejects.toThrow(
    "You are not on this team any more.",
  );
});

test("a computer is its first owner's, and revoked everywhere once it is revoked anywhere", async () => {
  const [dora, eve] = ["Dora", "Eve"].map((name) => service.directory.addPerson(name));
  if (!dora || !eve) throw new Error("Nobody is there.");
  const docks = service.directory.addWorkspace("Docks", [eve, dora], { isLocalTeam: true });
  const { env, device } = await register(dora);
  const deviceId = device.id;
  const at = (workspace: Workspace, person: Person, home = env) => {
    signIn(service, home, person, workspace);
    return openHostedApi({ env: home })?.client;
  };
  const hers = service.directory.addWorkspace("Eve's", [eve]);
  const evil = { HOME: mkdtempSync(join(tmpdir(), "home-")) };
  await at(hers, eve, evil)?.mutate("devices.register", {
    deviceId,
    publicKey: newDeviceKey().publicKey,
  });
  const records = async () => (await service.relay?.teams.read(docks))?.roster.devices;
  expect(await records()).toMatchObject([{ publicKey: device.key.publicKey, revokedAt: null }]);

  const other = service.directory.addWorkspace("Dora's", [dora]);
  const { publicKey } = device.key;
  await at(other, dora)?.mutate("devices.register", { deviceId, publicKey });
  await at(other, dora)?.mutate("devices.revoke", { deviceId });
  expect(await records()).toMatchObject([{ deviceId, revokedAt: expect.any(String) }]);
});
