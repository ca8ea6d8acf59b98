import { createOutbox, defaultOutboxDir } from "@quillmere/api-client/outbox.ts";
import { credentialsPath, readCredentials } from "@quillmere/auth-client/credential.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { ParkedGroup } from "@quillmere/schema/bridge/outbox.ts";

/**
 * The queued writes of other accounts, which wait for their owner. Files and sign-in are read anew
 * each time: the command-line tool changes both.
 */
export function parkedWrites(env: Environment) {
  const outbox = () => createOutbox({ dir: defaultOutboxDir(env) });
  const signedIn = () => readCredentials(credentialsPath(env));
  const parked = (): Promise<ParkedGroup[]> => outbox().parked(signedIn()?.userId ?? null);
  return {
    parked,
    async sendAsMe(owner: string): Promise<ParkedGroup[]> {
      const me = signedIn();
      if (!me) throw new Error("Sign in first, then send them as you.");
      if (owner !== me.userId) await outbox().adopt(owner, me.userId, me.displayName || me.email);
      return parked();
    },
    async discard(owner: string): Promise<ParkedGroup[]> {
      await outbox().discard(owner);
      return parked();
    },
  };
}
