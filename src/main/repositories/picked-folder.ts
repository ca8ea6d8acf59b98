import path from "node:path";

/**
 * The repository that a person means. Folder pickers complete its path by the one folder that they
 * find in it, which is often git's own.
 */
export function pickedRepository(folder: string): string {
  return path.basename(folder) === ".git" ? path.dirname(folder) : folder;
}
