import type { MainContext } from "../context.ts";
import { isAskedAfter } from "../read-models/machine-mail.ts";
import { machineOf } from "../read-models/machines.ts";
import { notFound } from "../refusal.ts";

/** A machine that is silent for 30 s counts as offline, and clients give up after 15 s. */
const LONGEST_MS = 12_000;

/** Holds a machine's question back until there is a run for it. */
export function awaitRequest(
  { sql, caller, onChange }: MainContext,
  { runtimeId, after }: { runtimeId: string; after: string },
): Promise<null> {
  if (!machineOf(sql, caller.principalId, runtimeId)) throw notFound();
  const { promise, resolve } = Promise.withResolvers<null>();
  const look = () => {
    if (isAskedAfter(sql, runtimeId, Number(after))) resolve(null);
  };
  const unfollow = onChange(look);
  const limit = setTimeout(resolve, LONGEST_MS, null).unref();
  look();
  return promise.finally(() => {
    unfollow();
    clearTimeout(limit);
  });
}
