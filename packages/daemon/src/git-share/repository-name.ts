import { gitText } from "@quillmere/computer/git/git.ts";
import type { SharedRepository } from "./shared-tree.ts";

/** "owner/name" of its remote, however each computer spells the host. */
export async function repositoryName({ root, env }: SharedRepository): Promise<string> {
  const remote = (await gitText({ folder: root, env }, "remote", "get-url", "origin")) ?? "";
  const segments = remote.replace(/(?:\.git)?\/*$/, "").split(/[/:]+/);
  return segments.slice(-2).join("/").toLowerCase();
}
