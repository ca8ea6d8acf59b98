import { basename, dirname, join } from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import { isAbsolutePath } from "@quillmere/schema/paths.ts";
import type { SessionFile } from "./fact.ts";
import { type Json, parsed, recordOf, textOf } from "./json.ts";

/** Cursor keeps a folder in it for each one that it has worked in. */
export function projectsFolder(home: string, env: Environment): string {
  return join(env.CURSOR_DATA_DIR || join(home, ".cursor"), "projects");
}

/** The folder of a project, which Cursor names after the folder it works in. */
export function projectOf(path: string): string {
  return path.slice(0, path.search(/[\\/]agent-transcripts[\\/]/));
}

export function trustFile(project: string): string {
  return `${project}/.workspace-trusted`;
}

/** The working folder as far as it can be known before the first record. */
export function folderOf({ path, beside, roots }: SessionFile): string {
  const { workspacePath } = recordOf(parsed(beside[trustFile(projectOf(path))]));
  const name = basename(projectOf(path));
  return textOf(workspacePath) ?? roots.find((root) => isNamed(name, root)) ?? "";
}

/** The working folder among those around the files of a call. */
export function folderAround(input: Json, project: string): string {
  const paths = Object.values(input).filter((value) => typeof value === "string");
  const folders = paths.filter(isAbsolutePath).flatMap(withParents);
  return folders.find((folder) => isNamed(basename(project), folder)) ?? "";
}

function withParents(path: string): string[] {
  const parent = dirname(path);
  return parent === path ? [path] : [path, ...withParents(parent)];
}

/** The name cannot be turned back into a path: every run of other signs became one dash. */
function isNamed(name: string, folder: string): boolean {
  const made = folder.replace(/[^a-zA-Z0-9]+/g, "-").replace(/^-|-$/g, "");
  return made.toLowerCase() === name.toLowerCase();
}
