import type { FileChange } from "@quillmere/schema/file-changes.ts";
import type { MainContext } from "../context.ts";

interface FileOfSession {
  sessionId: string;
  path: string;
  view?: "net" | "turns";
  commit?: string;
  /** The call whose change is read. Left out: the first change whose two sides are in git. */
  toolUseId?: string;
}

/**
 * A change that was too large to record, read from the repository itself. Which objects, and where,
 * comes from the stored record alone.
 */
export async function fileFromRepository(
  context: MainContext,
  { toolUseId, ...file }: FileOfSession,
): Promise<{ ok: boolean; change?: FileChange }> {
  const { readBlob } = context.ports;
  if (!readBlob) return { ok: false };
  const { file: found } = await context.call("sessions.fileChanges", file);
  const change = found?.changes.find(
    (one) => one.blobs && (toolUseId === undefined || one.toolUseId === toolUseId),
  );
  if (!change?.blobs) return { ok: false };
  const { root, old: oldId, new: newId } = change.blobs;
  const [before, after] = await Promise.all(
    [oldId, newId].map((id) => (id ? readBlob(root, id) : "")),
  );
  if (before === undefined || after === undefined) return { ok: false };
  const { blobs: _blobs, ...rest } = change;
  return { ok: true, change: { ...rest, fidelity: "full", old: before, new: after } };
}
