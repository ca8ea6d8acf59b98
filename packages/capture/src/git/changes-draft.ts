import { lstat } from "node:fs/promises";
import type { Environment } from "@quillmere/computer/environment.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import type { FilesChangedPayload } from "@quillmere/schema/events/capture.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { type Draft, draftOf } from "../draft.ts";
import type { EventSession } from "./commits.ts";

interface SeenChanges
  extends Pick<FilesChangedPayload, "root" | "baseTree" | "headTree" | "files" | "span"> {
  from: number;
  to: number;
  omittedFiles: number;
}

/** Tells what a working tree's files went through while a session worked. */
export function changesDraft(of: EventSession, changes: SeenChanges): Draft {
  const { from, to, omittedFiles, ...facts } = changes;
  // The time belongs to the key: the same work can be done, undone and done again.
  const key = `${facts.baseTree}-${facts.headTree}-${from}:files`;
  return draftOf(
    of,
    "quillmere.session.files_changed",
    { key, ms: to },
    {
      ...facts,
      startedAt: new Date(from).toISOString(),
      endedAt: new Date(to).toISOString(),
      ...(omittedFiles > 0 && { omittedFiles }),
    },
  );
}

/** With when each file last changed: this tells a command's work from what was done at other times. */
export function withTimes(
  files: readonly WorktreeFileChange[],
  env: Environment,
): Promise<WorktreeFileChange[]> {
  return Promise.all(
    files.map(async (file) => {
      const path = file.isSubmodule ? await placeOfMoves(file.path, env) : file.path;
      const facts = path && (await lstat(path).catch(() => undefined));
      return facts ? { ...file, changedAt: facts.ctime.toISOString() } : file;
    }),
  );
}

/** Where git notes each commit that a submodule came to. */
function placeOfMoves(folder: string, env: Environment): Promise<string | undefined> {
  const where = ["--path-format=absolute", "--git-path", "logs/HEAD"];
  return gitText({ folder, env }, "rev-parse", ...where);
}
