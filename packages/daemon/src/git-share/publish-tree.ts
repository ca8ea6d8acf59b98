import { posix } from "node:path";
import { git } from "@quillmere/computer/git/git.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import {
  entriesOf,
  makeTree,
  type NewFile,
  type TreeEntry,
  type TreeFile,
  writeFiles,
} from "./git-objects.ts";
import { aboutText, TEAMS } from "./lists-in-tree.ts";
import { seal } from "./sealed.ts";
import {
  gitIn,
  refOf,
  refusal,
  SEEN,
  type SharedKind,
  type SharedRepository,
  type SharedTree,
} from "./shared-tree.ts";
import type { TeamKey } from "./team-key.ts";

const PUSH_MS = 60_000;

/** The same for everybody: who shared stands inside the tree, sealed. */
const AUTHOR = {
  GIT_AUTHOR_NAME: "Quillmere",
  GIT_AUTHOR_EMAIL: "quillmere@localhost",
  GIT_COMMITTER_NAME: "Quillmere",
  GIT_COMMITTER_EMAIL: "quillmere@localhost",
} as const;

export interface Publication {
  kind: SharedKind;
  owner: string;
  key: TeamKey;
  /** By `teamTag`; nothing for people who share without a team. */
  team?: string;
  /** The list that this one takes the place of. */
  previous: SharedTree | undefined;
  /** The person's lists for other teams, which stay. */
  others?: readonly SharedTree[];
  index: unknown;
  /** Items that did not change. */
  kept: TreeFile[];
  /** By id. */
  items: ReadonlyMap<string, unknown>;
}

/** Publishes the next tree of the person's own ref, always forward, never forced; answers its commit. */
export async function publishTree(
  repository: SharedRepository,
  publication: Publication,
): Promise<string> {
  const { kind, owner, key, team, previous, others = [] } = publication;
  const options = gitIn(repository);
  const ref = refOf(kind, owner);
  const before = previous ?? others[0];
  const folder = previous?.folder ?? (team && before ? `${TEAMS}/${team}/` : "");
  const lists = [{ keyId: key.name, team, folder }, ...others];
  const about = { path: "about.json", content: () => Buffer.from(aboutText(lists)) };
  const files = [about, ...sealedFiles(publication, { ref, folder })];
  const [word = "", index = "", ...newItems] = blobLines(await writeFiles(files, options));
  const items = [...blobLines(publication.kept), ...newItems];
  const itemsTree = items.length > 0 && `040000 tree ${await makeTree(options, items)}\titems`;
  const list = itemsTree ? [index, itemsTree] : [index];
  const top = [word, ...(await withOtherLists(list, folder, before?.commit, options))];
  const tree = await makeTree(options, top);
  const parents = before ? ["-p", before.commit] : [];
  const message = `Share ${kind}`;
  const signed = { ...options, variables: AUTHOR };
  const commit = await git(signed, "commit-tree", tree, ...parents, "-m", message);
  const id = commit.toString().trim();
  const push = ["push", "--quiet", "--no-verify", "origin", `${id}:${ref}`];
  await git({ ...options, timeoutMs: PUSH_MS }, ...push).catch(refusal);
  await git(options, "update-ref", `${SEEN}/${kind}/${owner}`, id);
  return id;
}

/** The list itself, then its new items. */
function sealedFiles(
  { key, index, items }: Publication,
  { ref, folder }: { ref: string; folder: string },
): NewFile[] {
  const sealed = (path: string, value: unknown): NewFile => ({
    path,
    content: () => seal(value, key.secret, { ref, path: `${folder}${path}` }),
  });
  return [
    sealed("index", index),
    ...Array.from(items, ([id, item]) => sealed(`items/${id}`, item)),
  ];
}

function blobLines(files: readonly TreeFile[]): string[] {
  return files.map(({ path, objectId }) => `100644 blob ${objectId}\t${posix.basename(path)}`);
}

/** The entries of the whole tree but for `about.json`: what lies in other folders stays as it is. */
async function withOtherLists(
  list: string[],
  folder: string,
  commit: string | undefined,
  options: GitOptions,
): Promise<string[]> {
  if (!commit) return list;
  const top = await entriesOf(commit, options);
  if (folder === "") return [...list, ...linesOf(top.filter(({ name }) => name === TEAMS))];
  const inFolders = await entriesOf(`${commit}:${TEAMS}`, options);
  const others = inFolders.filter(({ name }) => folder !== `${TEAMS}/${name}/`);
  const own = `040000 tree ${await makeTree(options, list)}\t${folder.split("/")[1]}`;
  const teams = await makeTree(options, [...linesOf(others), own]);
  const atTop = top.filter(({ name }) => name === "index" || name === "items");
  return [...linesOf(atTop), `040000 tree ${teams}\t${TEAMS}`];
}

const linesOf = (entries: TreeEntry[]) => entries.map(({ line }) => line);
