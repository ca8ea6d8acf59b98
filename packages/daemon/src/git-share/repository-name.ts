import { gitText } from "@quillmere/computer/git/git.ts";
import type { SharedRepository } from "./shared-tree.ts";

/** Whoever looks through a repository hands one record around, and asks git once. */
const names = new WeakMap<SharedRepository, Promise<string>>();

/** "owner/name" of its remote, however each computer spells the host. */
export function repositoryName(repository: SharedRepository): Promise<string> {
  const name = names.get(repository) ?? readName(repository);
  names.set(repository, name);
  return name;
}

async function readName({ root, env }: SharedRepository): Promise<string> {
  const remote = (await gitText({ folder: root, env }, "remote", "get-url", "origin")) ?? "";
  const segments = remote.replace(/(?:\.git)?\/*$/, "").split(/[/:]+/);
  return segments.slice(-2).join("/").toLowerCase();
}
