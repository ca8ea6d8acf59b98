import type { Environment } from "@quillmere/computer/environment.ts";
import { X25519PublicKey } from "@quillmere/schema/relay/devices.ts";
import { z } from "zod";
import type { RelayTeam } from "./relay/relay-team.ts";
import { TeamList } from "./team-list.ts";

const MembersDevice = z.object({
  orgId: z.string(),
  deviceId: z.guid(),
  publicKey: X25519PublicKey,
  /** Whose it is, in the team. */
  principalId: z.guid(),
  name: z.string().nullable(),
  /** This computer has seen a list that it signed. */
  signs: z.boolean().default(false),
  /** Its person is not on the team any more. */
  hasLeft: z.boolean().default(false),
});
export type MembersDevice = z.infer<typeof MembersDevice>;

const devices = new TeamList("devices", MembersDevice);

/** The computers of the people on this person's teams, as the service told it last. */
export function readMembersDevices(env: Environment): MembersDevice[] {
  return devices.read(env);
}

export function noteThatSigns(deviceId: string, env: Environment): void {
  devices.change(env, (all) =>
    all.map((one) => (one.deviceId === deviceId ? { ...one, signs: true } : one)),
  );
}

/**
 * Those that were signed out stay, and those of people who left: what they signed is still their person's.
 */
export function saveMembersDevices(
  orgId: string,
  { roster, people: { people } }: Pick<RelayTeam, "roster" | "people">,
  env: Environment,
): void {
  const known = devices.read(env).filter((one) => one.orgId === orgId);
  const personOf = (principalId: string) => people.find((one) => one.principalId === principalId);
  const byId = new Map(
    known.map((one) => [one.deviceId, { ...one, hasLeft: !personOf(one.principalId) }]),
  );
  for (const { deviceId, publicKey, principalId } of roster.devices) {
    const person = personOf(principalId);
    if (!person) continue;
    const signs = byId.get(deviceId)?.signs ?? false;
    const { name } = person;
    const device = { orgId, deviceId, publicKey, principalId, name, signs, hasLeft: false };
    byId.set(deviceId, device);
  }
  const next = [...byId.values()];
  if (JSON.stringify(known) === JSON.stringify(next)) return;
  devices.change(env, (all) => [...all.filter((one) => one.orgId !== orgId), ...next]);
}
