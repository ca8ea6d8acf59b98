import { createOutbox, defaultOutboxDir } from "@quillmere/api-client/outbox.ts";
import {
  accountName,
  credentialsPath,
  readCredentials,
} from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { ParkedGroup, RefusedWrites } from "@quillmere/schema/bridge/outbox.ts";

/** Enough to see what is wrong. */
const REASONS_TOLD = 3;

/**
 * The queued writes of other accounts, which wait for their owner, and the person's own that were
 * refused. Files and sign-in are read anew each time: the command-line tool changes both.
 */
export function parkedWrites(env: Environment) {
  const outbox = () => createOutbox({ dir: defaultOutboxDir(env) });
  const signedIn = () => readCredentials(credentialsPath(env));
  const parked = (): Promise<ParkedGroup[]> => outbox().parked(signedIn()?.userId ?? null);
  const ownRefused = () => outbox().refusedOf(signedIn()?.userId);
  const refused = async () => refusedWrites(await ownRefused());
  return {
    parked,
    async sendAsMe(owner: string): Promise<ParkedGroup[]> {
      const me = signedIn();
      if (!me) throw new Error("Sign in first, then send them as you.");
      if (owner !== me.userId) await outbox().adopt(owner, me.userId, accountName(me));
      return parked();
    },
    async discard(owner: string): Promise<ParkedGroup[]> {
      await outbox().discard(owner);
      return parked();
    },
    refused,
    async retryRefused(): Promise<RefusedWrites | null> {
      await outbox().retryRefused(await ownRefused());
      return refused();
    },
    async discardRefused(): Promise<RefusedWrites | null> {
      await outbox().discardRefused(await ownRefused());
      return refused();
    },
  };
}

function refusedWrites(refused: readonly { reason: string }[]): RefusedWrites | null {
  if (refused.length === 0) return null;
  const reasons = new Set(refused.map(({ reason }) => sentenceOf(reason)));
  return { count: refused.length, reasons: [...reasons].slice(0, REASONS_TOLD) };
}

/** "refused by the server: no such doc" reads "No such doc." */
function sentenceOf(reason: string): string {
  const words = reason.replace(/^refused by the server: /, "").trim();
  const sentence = words.charAt(0).toUpperCase() + words.slice(1);
  return /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
}
