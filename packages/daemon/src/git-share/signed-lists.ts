import { z } from "zod";
import { isSignedWith } from "../team/relay/device-signature.ts";
import { noteThatSigns, readMembersDevices } from "../team/team-devices.ts";
import { teamOfKey } from "./key-teams.ts";
import { shown } from "./shared-sessions.ts";
import { itemFolders, refOf, type SharedRepository, type SharedTree } from "./shared-tree.ts";
import { teamTag } from "./team-tag.ts";

const PURPOSE = "quillmere list 1";

/** What the index of a list says of itself. Earlier versions write less. */
const Index = z.object({
  by: shown(200).nullable().catch(null),
  principalId: z.string().optional().catch(undefined),
  /** By `itemFolders`: so the signature is for the items, too. */
  folders: z.array(z.string()).optional().catch(undefined),
  signature: z.object({ device: z.string(), text: z.string() }).optional().catch(undefined),
});

/** Both as far as they are known. */
interface Publisher {
  name: string | null;
  principalId?: string;
}

/**
 * Who publishes a list. Everybody with the team's key can write one in any name, so computers sign theirs
 * with the key that the service knows of them. Earlier versions don't: an unsigned list counts as long as
 * its person is on the team and none of their computers has been seen to sign. `principalId` is who it
 * says to be from.
 */
export async function publisherOf(
  index: unknown,
  tree: SharedTree,
  repository: SharedRepository,
  principalId = Index.parse(Object(index)).principalId,
): Promise<Publisher | undefined> {
  const { env } = repository;
  const { by } = Index.parse(Object(index));
  const devices = readMembersDevices(env);
  const isNamed = principalId !== undefined;
  const claimed = devices.filter((one) =>
    isNamed ? one.principalId === principalId : one.name === by,
  );
  const signer = (isNamed ? claimed : devices).find((one) => isSignedBy(one, index, tree));
  if (signer) {
    if (!signer.signs) noteThatSigns(signer.deviceId, env);
    return signer;
  }
  const [person] = claimed;
  const mustSign = claimed.some(({ signs, hasLeft }) => signs || hasLeft);
  if (person && !mustSign) return { name: person.name, principalId };
  if (person && isNamed) return undefined;
  // Of others the service knows no key. Among members nobody is believed without one.
  const orgId = tree.keyId && (await teamOfKey(tree.keyId, repository));
  const isAmongMembers = devices.some(
    (device) => device.orgId === orgId || teamTag(device.orgId) === tree.team,
  );
  return isAmongMembers ? { name: null } : { name: by, principalId };
}

/** Whether the items beside an index are those that it was published with. */
export async function hasOwnItems(
  index: unknown,
  tree: SharedTree,
  repository: SharedRepository,
): Promise<boolean> {
  const { folders, signature } = Index.parse(Object(index));
  if (!signature) return true;
  return JSON.stringify(folders) === JSON.stringify(await itemFolders(repository, tree));
}

export function isSignedBy(
  { deviceId, publicKey }: { deviceId: string; publicKey: string },
  index: unknown,
  { kind, owner }: SharedTree,
): boolean {
  const { signature } = Index.parse(Object(index));
  if (signature?.device !== deviceId) return false;
  return isSignedWith(publicKey, signedText(index, refOf(kind, owner)), signature.text);
}

/** What is signed of an index: all of it, in its place. */
export function signedText(index: unknown, ref: string): string {
  const { signature: _, ...said }: Record<string, unknown> = Object(index);
  return [PURPOSE, ref, JSON.stringify(said)].join("\n");
}
