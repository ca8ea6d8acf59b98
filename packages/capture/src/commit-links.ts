import { messageOf } from "@quillmere/schema/words.ts";
import { commitDrafts } from "./commits.ts";
import type { Draft } from "./draft.ts";
import type { Fact } from "./harness/fact.ts";
import type { Positions } from "./positions.ts";
import type { Repositories } from "./repositories.ts";
import type { Worktrees } from "./worktree.ts";

/** What `git commit` prints: `[main 5d0c9e1] Show the tides`. */
const COMMITTED = /^\[[^\]\n]+ ([0-9a-f]{7,40})\] /gm;

export interface CommitLinksOptions {
  positions: Positions;
  repositories: Repositories;
  worktrees: Worktrees;
  append(repository: string, drafts: Draft[]): Promise<void>;
  log(line: string): void;
}

/** Links commits to the sessions whose commands made them. */
export class CommitLinks {
  readonly #options: CommitLinksOptions;
  /** Commits that were looked up, with their session: once is enough. */
  readonly #known = new Set<string>();

  constructor(options: CommitLinksOptions) {
    this.#options = options;
  }

  async link(facts: readonly Fact[]): Promise<void> {
    for (const { session, sha } of commitsIn(facts)) {
      const key = `${session} ${sha}`;
      if (this.#known.has(key)) continue;
      await this.#linkOne(session, sha);
      this.#known.add(key);
    }
  }

  async #linkOne(session: string, sha: string): Promise<void> {
    const { positions, repositories, worktrees, append, log } = this.#options;
    const notes = positions.notes(session);
    if (!notes) return;
    const { harness, root, repository, folder } = notes;
    const remote = await repositories.remoteOf(repository);
    const drafts = await worktrees
      .optionsFor(folder)
      .then((options) => commitDrafts(options, { session, harness, root }, sha, remote))
      .catch((error) => {
        log(`${repository}: a commit could not be linked to its session: ${messageOf(error)}`);
        return [];
      });
    await append(repository, drafts);
  }
}

function commitsIn(facts: readonly Fact[]): { session: string; sha: string }[] {
  return facts.flatMap((fact) => {
    if (fact.kind !== "message") return [];
    return fact.blocks.flatMap((block) => {
      if (block.kind !== "tool_result" || block.isError) return [];
      const found = block.content.matchAll(COMMITTED);
      return Array.from(found, ([, sha = ""]) => ({ session: fact.session, sha }));
    });
  });
}
