import { changeHunks } from "@quillmere/changes/change-hunks.ts";
import { countChangedLines } from "@quillmere/changes/line-diff.ts";
import type { FileChange } from "@quillmere/schema/file-changes.ts";

/**
 * Each file before the session against the file now, from git's records of its turns, in the order
 * in which the files first changed. One that is back the way it was is left out.
 */
export function netChanges(changes: readonly FileChange[]): FileChange[] {
  const byPath = new Map<string, FileChange[]>();
  for (const change of changes) {
    const { path, previousPath = path } = change;
    const earlier = byPath.get(previousPath) ?? [];
    byPath.delete(previousPath);
    byPath.set(path, [...earlier, change]);
  }
  return [...byPath.values()].flatMap((ofFile) => netChange(ofFile) ?? []);
}

function netChange(changes: readonly FileChange[]): FileChange | undefined {
  const [first] = changes;
  const last = changes.at(-1);
  if (!first || !last || first === last) return last;
  const wasThere = first.kind !== "created";
  const isThere = last.kind !== "deleted";
  const startedAs = first.previousPath ?? first.path;
  const isMoved = startedAs !== last.path;
  if (!wasThere && !isThere) return undefined;
  const { path, toolUseId, toolName, agent, outcome } = last;
  const net = {
    path,
    ...(isMoved && wasThere && { previousPath: startedAs }),
    kind: kindOf(wasThere, isThere, isMoved),
    basis: "net" as const,
    toolUseId,
    toolName,
    agent,
    outcome,
  };
  const before = wasThere ? first.old : "";
  const after = isThere ? last.new : "";
  if (before === undefined || after === undefined) {
    return { ...net, ...withoutTexts(first, last, { wasThere, isThere }) };
  }
  if (before === after && !isMoved) return undefined;
  const change: FileChange = { ...net, fidelity: "full", old: before, new: after };
  return { ...change, lines: countChangedLines(changeHunks(change, 0)) };
}

/** The lines are unknown then; git's own objects may still tell them, when both sides are there. */
function withoutTexts(
  first: FileChange,
  last: FileChange,
  { wasThere, isThere }: { wasThere: boolean; isThere: boolean },
): Pick<FileChange, "fidelity" | "blobs"> {
  if (first.fidelity === "binary" || last.fidelity === "binary") return { fidelity: "binary" };
  const root = last.blobs?.root ?? first.blobs?.root;
  const [old, fresh] = [first.blobs?.old, last.blobs?.new];
  const isWhole = (old || !wasThere) && (fresh || !isThere);
  return {
    fidelity: "truncated",
    ...(root && isWhole && { blobs: { root, old, new: fresh } }),
  };
}

function kindOf(wasThere: boolean, isThere: boolean, isMoved: boolean): FileChange["kind"] {
  if (!wasThere) return "created";
  if (!isThere) return "deleted";
  return isMoved ? "renamed" : "modified";
}
