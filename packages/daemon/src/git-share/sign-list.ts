import { readRelayDevice } from "@quillmere/api-client/device-key.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { signatureOf } from "../team/relay/device-signature.ts";
import { relayDeviceOf } from "../team/relay/own-device.ts";
import { openedIndex, type SharedRepository, type SharedTree } from "./shared-tree.ts";
import { hasOwnItems, isSignedBy, signedText } from "./signed-lists.ts";

/** With the signature of this computer, if the service knows its key. */
export function signedIndex(index: object, ref: string, env: Environment): object {
  const record = readRelayDevice(env);
  if (!record) return index;
  const { id: device, key } = relayDeviceOf(record, env);
  return { ...index, signature: { device, text: signatureOf(signedText(index, ref), key) } };
}

/** Whether a list is as this computer left it: else the person would sign what others changed in it. */
export async function isUntouched(
  tree: SharedTree,
  repository: SharedRepository,
): Promise<boolean> {
  const device = readRelayDevice(repository.env);
  if (!device) return true;
  const index = await openedIndex(repository, tree);
  return isSignedBy(device, index, tree) && (await hasOwnItems(index, tree, repository));
}
