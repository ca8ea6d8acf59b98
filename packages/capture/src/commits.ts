import { basename } from "node:path";
import { git, gitText } from "@quillmere/api-client/git/git.ts";
import type { GitOptions } from "@quillmere/api-client/git/run-git.ts";
import { repositoryIdentity } from "@quillmere/schema/repository.ts";
import { type Draft, draftOf } from "./draft.ts";
import { redacted } from "./redact.ts";
import { treeDiff } from "./tree-diff.ts";

const MOST_COMMITS = 50;

/** A session as its events name it. */
export interface EventSession {
  session: string;
  harness: string;
  root: string;
}

/** The commits made between two heads, in a span of time: others were only fetched. */
export async function newCommits(
  options: GitOptions,
  before: string | undefined,
  after: string | undefined,
  from: number,
  to: number,
): Promise<string[]> {
  if (!after || before === after) return [];
  const range = before ? [after, "--not", before] : [after];
  const list = await gitText(
    options,
    "log",
    "--format=%H %ct",
    `--max-count=${MOST_COMMITS}`,
    ...range,
  );
  return (list?.split("\n") ?? []).flatMap((line) => {
    const [sha = "", seconds] = line.split(" ");
    const at = Number(seconds) * 1000;
    return at >= from - 1000 && at <= to + 1000 ? [sha] : [];
  });
}

/** Links a commit to its session, with what it changed. Nothing when git does not know it. */
export async function commitDrafts(
  options: GitOptions,
  of: EventSession,
  named: string,
  remoteUrl: string | undefined,
): Promise<Draft[]> {
  const format = "--format=%H%x00%P%x00%T%x00%ct%x00%s";
  const facts = await gitText(
    options,
    "show",
    "--no-patch",
    format,
    "--end-of-options",
    `${named}^{commit}`,
  );
  const root = await gitText(options, "rev-parse", "--show-toplevel");
  if (!facts || !root) return [];
  const [sha = "", parents = "", headTree = "", seconds, subject = ""] = facts.split("\0");
  const parent = parents.split(" ")[0] || undefined;
  const ms = Number(seconds) * 1000;
  const at = new Date(ms).toISOString();
  const repo = repositoryIdentity(remoteUrl)?.fullName ?? basename(root);
  const link = draftOf(of, "git.commit.session_linked", `${sha}:commit`, ms, {
    sha,
    repo,
    ...(remoteUrl && { remoteUrl }),
    agent: of.harness,
  });
  const baseTree = await treeOf(options, parent);
  const { files, omitted } = await treeDiff(options, root, baseTree, headTree);
  if (files.length === 0) return [link];
  const changed = draftOf(of, "quillmere.session.files_changed", `${sha}:files`, ms, {
    root,
    startedAt: at,
    endedAt: at,
    baseTree,
    headTree,
    files,
    ...(omitted > 0 && { omittedFiles: omitted }),
    span: "commit",
    commit: { sha, ...(parent && { parent }), subject: redacted(subject).slice(0, 1000) },
  });
  return [link, changed];
}

/** The first commit of a repository began with nothing. */
async function treeOf(options: GitOptions, commit: string | undefined): Promise<string> {
  const answer = commit
    ? git(options, "rev-parse", "--verify", `${commit}^{tree}`)
    : git({ ...options, input: "" }, "hash-object", "-t", "tree", "-w", "--stdin");
  return (await answer).toString().trim();
}
