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
});
export type MembersDevice = z.infer<typeof MembersDevice>;

const devices = new TeamList("devices", MembersDevice);

/** The computers of the people on this person's teams, as the service told it last. */
export function readMembersDevices(env: Environment): MembersDevice[] {
  return devices.read(env);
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
  const byId = new Map(known.map((one) => [one.deviceId, one]));
  for (const { deviceId, publicKey, principalId } of roster.devices) {
    const person = people.find((one) => one.principalId === principalId);
    if (person) byId.set(deviceId, { orgId, deviceId, publicKey, principalId, name: person.name });
  }
  const next = [...byId.values()];
  if (JSON.stringify(known) === JSON.stringify(next)) return;
  devices.change(env, (all) => [...all.filter((one) => one.orgId !== orgId), ...next]);
}
