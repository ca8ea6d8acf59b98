import { objectsIn } from "@quillmere/computer/git/batch-answer.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import type { GitOptions } from "@quillmere/computer/git/run-git.ts";
import { LastingGit } from "./lasting-git.ts";

const DIFF = ["diff-tree", "--stdin", "-r", "-M", "--no-color", "--no-ext-diff", "--no-textconv"];
const MISSING = (line: string) => `${line} missing\n`;
const SAME = (line: string) => `${line}\n`;

export interface GitCommit {
  sha: string;
  tree: string;
  parent?: string;
  /** Missing for the first commit, and at the end of a shallow clone. */
  parentTree?: string;
  isMerge: boolean;
  subject: string;
  /** As "Sam <sam@example.com>". */
  author: string;
  /** When its change was written, in milliseconds. A rewritten commit keeps it. */
  authoredAt: number;
  committedAt: number;
}

/** What stands in a repository: commits, texts, and what changed between trees. */
export class GitObjects {
  /** The worktree's own top level. */
  readonly root: string;
  readonly #options: GitOptions;
  readonly #sizes: LastingGit;
  readonly #contents: LastingGit;
  readonly #changes: LastingGit;
  readonly #patches: LastingGit;

  constructor(options: GitOptions, root: string) {
    this.root = root;
    this.#options = { ...options, folder: root };
    this.#sizes = new LastingGit(options, ["cat-file", "--batch-check"], MISSING);
    this.#contents = new LastingGit(options, ["cat-file", "--batch"], MISSING);
    this.#changes = new LastingGit(options, [...DIFF, "-z", "--raw", "--numstat"], SAME);
    this.#patches = new LastingGit(options, [...DIFF, "-p"], SAME);
  }

  stop(): void {
    for (const git of [this.#sizes, this.#contents, this.#changes, this.#patches]) git.stop();
  }

  /** Sizes in bytes of those that are there. */
  async sizes(blobs: readonly string[]): Promise<Map<string, number>> {
    if (blobs.length === 0) return new Map();
    const lines = (await this.#sizes.ask(blobs.join("\n"))).toString().split("\n");
    const known = lines.map((line) => line.split(" ")).filter(([, kind]) => kind === "blob");
    return new Map(known.map(([blob = "", , size]) => [blob, Number(size)]));
  }

  async has(id: string): Promise<boolean> {
    return !(await this.#sizes.ask(id)).toString().endsWith(" missing\n");
  }

  /** Texts by object id, for objects of any kind that are there. */
  async texts(names: readonly string[]): Promise<Map<string, string>> {
    if (names.length === 0) return new Map();
    const answer = await this.#contents.ask(names.join("\n"));
    return new Map(Array.from(objectsIn(answer), ([id, content]) => [id, content.toString()]));
  }

  /** The names of all files in a tree; none when it is gone. */
  async pathsIn(tree: string): Promise<string[]> {
    const list = await gitText(this.#options, "ls-tree", "-r", "-z", "--name-only", tree);
    return list?.split("\0").filter(Boolean) ?? [];
  }

  /** Whether a merge left a file in another state than each of its sides. */
  async isMixed(merge: string): Promise<boolean> {
    const names = ["--cc", "-r", "--name-only", "--no-commit-id", merge];
    return (await gitText(this.#options, "diff-tree", ...names)) !== undefined;
  }

  /** Nothing when the repository does not know it. */
  async commit(name: string): Promise<GitCommit | undefined> {
    // The first parent comes along: git has it at hand, and each question costs a moment.
    const found = await this.texts([`${name}^{commit}`, `${name}~^{commit}`]);
    const [commit, parent] = Array.from(found, ([sha, text]) => commitOf(sha, text));
    return commit && { ...commit, parentTree: parent?.tree };
  }

  /** Each changed file with its facts, then with its counts, all parted by zero bytes. */
  async changes(before: string, after: string): Promise<string> {
    return withoutHead(await this.#changes.ask(`${before} ${after}`));
  }

  async patches(before: string, after: string): Promise<string> {
    return withoutHead(await this.#patches.ask(`${before} ${after}`));
  }
}

/** Git repeats the names of the two trees first. */
function withoutHead(answer: Buffer): string {
  return answer.subarray(answer.indexOf("\n") + 1).toString();
}

function commitOf(sha: string, text: string): GitCommit {
  const end = text.indexOf("\n\n");
  const head = text.slice(0, end);
  // A name may hold other ends of lines.
  const fact = (name: string) => new RegExp(`(?:^|\n)${name} ([^\n]*)`).exec(head)?.[1];
  const timeOf = (name: string) => Number(fact(name)?.split(" ").at(-2)) * 1000;
  const [subject = ""] = text
    .slice(end + 2)
    .trimStart()
    .split(/\n\s*\n/, 1);
  return {
    sha,
    tree: fact("tree") ?? "",
    parent: fact("parent"),
    isMerge: (head.match(/^parent /gm)?.length ?? 0) > 1,
    subject: subject.trim().replaceAll(/\s*\n\s*/g, " "),
    author: /^.*>/s.exec(fact("author") ?? "")?.[0] ?? "",
    authoredAt: timeOf("author"),
    committedAt: timeOf("committer"),
  };
}
