import { hash } from "node:crypto";
import { lstat, readFile } from "node:fs/promises";
import { basename } from "node:path";
import { gitText } from "@quillmere/computer/git/git.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import type { WorktreeFileChange } from "@quillmere/schema/file-changes.ts";
import { redacted } from "@quillmere/schema/redact.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { type Draft, draftOf } from "../draft.ts";
import type { GitCommit, GitObjects } from "./git-objects.ts";
import { type TreeDiff, treeDiff } from "./tree-diff.ts";

/** The tree without files, by the length of a repository's object ids. */
const EMPTY_TREES = new Map([
  [40, "4b825dc642cb6eb9a060e54bf8d69288fbee4904"],
  [64, "6ef19b41225c5369f1c104d45d8d85efa9b057b53b14b4b9b939dd74decc5321"],
]);
const MOST_MOVES = 200;
/** Larger files are not compared. */
const MOST_BYTES = 256 * 1024;
/** Git notes whole seconds. */
const SECOND_MS = 1000;

/** A session as its events name it. */
export interface EventSession {
  session: string;
  harness: string;
  root: string;
}

/** One step of what a checkout stood at. */
export interface HeadMove {
  sha: string;
  at: number;
  /** Such as "commit", "commit (amend)", "cherry-pick" or "rebase (pick)". */
  how: string;
}

/** How a folder's checkout came to its latest commits, the newest first. Git keeps it for some months. */
export async function headMoves(options: GitOptions): Promise<HeadMove[]> {
  const format = "--format=%H%x00%gd%x00%gs";
  const most = `--max-count=${MOST_MOVES}`;
  const list = await gitText(options, "log", "--walk-reflogs", "--date=unix", most, format, "HEAD");
  return (list?.split("\n") ?? []).map((line) => {
    const [sha = "", place = "", told = ""] = line.split("\0");
    const seconds = /@\{(\d+)\}$/.exec(place)?.[1];
    return { sha, at: Number(seconds) * 1000, how: told.split(":", 1)[0] ?? "" };
  });
}

/** What a commit changed since its first parent. */
export async function changesOfCommit(
  objects: GitObjects,
  { sha, tree, parent, parentTree }: GitCommit,
): Promise<TreeDiff & { baseTree: string }> {
  const baseTree = parent ? parentTree : EMPTY_TREES.get(sha.length);
  if (!baseTree) return { baseTree: tree, files: [], omitted: 0 };
  return { baseTree, ...(await treeDiff(objects, baseTree, tree)) };
}

/** Links a commit to its session, with what it changed. */
export async function commitDrafts(
  objects: GitObjects,
  of: EventSession,
  commit: GitCommit,
  remoteUrl: string | undefined,
): Promise<Draft[]> {
  const { root } = objects;
  const { sha, tree, parent, subject, committedAt } = commit;
  const at = new Date(committedAt).toISOString();
  const repo = repositoryIdentity(remoteUrl)?.fullName ?? basename(root);
  const link = draftOf(
    of,
    "git.commit.session_linked",
    { key: `${sha}:commit`, ms: committedAt },
    {
      sha,
      repo,
      ...(remoteUrl && { remoteUrl }),
      agent: of.harness,
    },
  );
  const { baseTree, files, omitted } = await changesOfCommit(objects, commit);
  if (files.length === 0) return [link];
  const changed = draftOf(
    of,
    "quillmere.session.files_changed",
    { key: `${sha}:files`, ms: committedAt },
    {
      root,
      startedAt: at,
      endedAt: at,
      baseTree,
      headTree: tree,
      files: await Promise.all(files.map((file) => withTime(file, committedAt))),
      ...(omitted > 0 && { omittedFiles: omitted }),
      span: "commit",
      commit: {
        sha,
        ...(parent && { parent }),
        ...(subject && { subject: redacted(subject).slice(0, 1000) }),
      },
    },
  );
  return [link, changed];
}

/** The time tells what stood there before the agent began. It is known while nobody changed the file again. */
async function withTime(
  file: WorktreeFileChange,
  committedAt: number,
): Promise<WorktreeFileChange> {
  const { path, newBlob } = file;
  const facts = await lstat(path).catch(() => undefined);
  if (!newBlob || !facts?.isFile() || facts.size > MOST_BYTES) return file;
  if (facts.ctimeMs > committedAt + SECOND_MS) return file;
  const content = await readFile(path, "latin1").catch(() => "");
  // On Windows git gives files other line ends than their commits have.
  const isSame = [content, content.replaceAll("\r\n", "\n")].some((one) => isBlob(one, newBlob));
  return isSame ? { ...file, changedAt: facts.ctime.toISOString() } : file;
}

/** Whether git calls a content by this id. Each letter stands for one byte. */
function isBlob(content: string, id: string): boolean {
  const object = Buffer.from(`blob ${content.length}\0${content}`, "latin1");
  return hash(id.length === 40 ? "sha1" : "sha256", object) === id;
}
