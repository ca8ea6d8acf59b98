import type { LocalModelProvider } from "@quillmere/schema/procedures/model-keys.ts";
import { SERVICES } from "./answer.ts";
import { MAKERS, type ModelAccess } from "./model-access.ts";

const TRY_MS = 15_000;
/** What a header can carry. */
const KEY = /^[\x21-\x7e]+$/;

/** Why a key cannot be kept, in a sentence; nothing when its maker takes it. */
export async function keyHurdle(
  access: ModelAccess & { provider: LocalModelProvider },
): Promise<string | undefined> {
  const { label } = MAKERS[access.provider];
  const status = KEY.test(access.key) ? await tryKey(access) : 401;
  if (status === 401 || status === 403) {
    return `${label} did not accept this key. Check it and try again.`;
  }
  return status === 200
    ? undefined
    : `${label} could not be asked about this key. Try again in a moment.`;
}

/** The list of models is free. Answers its status; 0 when nothing answered. */
async function tryKey({ provider, key, url }: ModelAccess): Promise<number> {
  try {
    const response = await fetch(`${url}/models`, {
      headers: SERVICES[provider].headers(key),
      signal: AbortSignal.timeout(TRY_MS),
    });
    await response.body?.cancel();
    return response.status;
  } catch {
    return 0;
  }
}
