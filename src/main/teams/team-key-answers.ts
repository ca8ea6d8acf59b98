/*
 * Describes the tool's answers about team keys, and reads them leniently: most fields fall back to
 * null, false or an empty list when they are missing or odd. Fields without a fallback decide
 * whether an answer counts at all.
 */
import type { RepositoryKeyState } from "@quillmere/schema/bridge/team-keys.ts";
import { understoodList } from "@quillmere/schema/understood-list.ts";
import { z } from "zod";

const TextOrNull = z.string().nullable().catch(null);
const Lines = understoodList(z.string()).catch([]);
/**
 * A count of 0 stays 0, while -1 or 2.5 becomes null, which stands for not known.
 */
const CountOrNull = z.int().min(0).nullable().catch(null);

export const RepositoryKey = z.object({
  key: TextOrNull,
  held: z.boolean().catch(false),
  remote: z.boolean().catch(false),
});
/** An older tool knows no automatic keys. */
const AutomaticKey = z.object({
  status: z.enum(["held", "waiting", "by_hand", "none"]),
  keyId: TextOrNull,
  madeBy: TextOrNull,
  online: CountOrNull,
  offline: CountOrNull,
});
export const ListAnswer = z.object({
  keys: Lines,
  repo: z.unknown().optional(),
  error: TextOrNull,
});
/**
 * Matches only while sharing is off, so an answer with `on: true` yields no line.
 */
export const SharingAnswer = z.object({ on: z.literal(false), line: z.string() });
export const NewAnswer = z.object({
  key: z.string(),
  id: z.string().optional().catch(undefined),
  notice: TextOrNull,
});
export const AddAnswer = z.object({ id: z.string().catch(""), notice: TextOrNull, shared: Lines });
export const UseAnswer = z.object({
  written: z.boolean().catch(false),
  commit: z.object({ kind: z.string() }).catch({ kind: "" }),
  lines: Lines,
});

/** Where a repository's automatic key stands, if the tool knows one. */
export function automaticKey(repo: unknown): Partial<RepositoryKeyState> {
  // `status` has no fallback: an unknown one, such as "lost", fails the whole object. The empty
  // result then adds no fields where it is spread.
  const key = AutomaticKey.safeParse(repo).data;
  if (!key) return {};
  return {
    keyStatus: key.status,
    keyId: key.keyId,
    keyMadeBy: key.madeBy,
    devicesOnline: key.online,
    devicesOffline: key.offline,
  };
}
