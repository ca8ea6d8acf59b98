import { realpath } from "node:fs/promises";
import { gitText } from "@quillmere/api-client/git/git.ts";
import { findGitCheckoutRoot } from "@quillmere/api-client/git-checkout.ts";
import { closestRoot } from "@quillmere/api-client/path-within.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import { sanitizeRemoteUrl } from "@quillmere/schema/repository.ts";

export interface RepositoriesOptions {
  env: Environment;
  /** The repositories that are captured now. */
  roots(): readonly string[];
}

/** Finds the repository of a session by the folder it began in. */
export class Repositories {
  readonly #options: RepositoriesOptions;
  readonly #rootOf = new Map<string, string | undefined>();
  readonly #remoteOf = new Map<string, string | undefined>();

  constructor(options: RepositoriesOptions) {
    this.#options = options;
  }

  /** Folders and remotes change: what is known is asked again from time to time. */
  forget(): void {
    this.#rootOf.clear();
    this.#remoteOf.clear();
  }

  /** The captured repository of a folder. A worktree belongs to its main checkout. */
  async repositoryOf(folder: string): Promise<string | undefined> {
    const roots = this.#options.roots();
    const root = (await this.#checkoutOf(folder)) ?? closestRoot([...roots], folder);
    return root !== undefined && roots.includes(root) ? root : undefined;
  }

  /** The address of its `origin`, free of credentials. */
  async remoteOf(root: string): Promise<string | undefined> {
    if (!this.#remoteOf.has(root)) {
      const options = { folder: root, env: this.#options.env, timeoutMs: 2000 };
      const remote = await gitText(options, "remote", "get-url", "origin");
      this.#remoteOf.set(root, sanitizeRemoteUrl(remote));
    }
    return this.#remoteOf.get(root);
  }

  async #checkoutOf(folder: string): Promise<string | undefined> {
    if (!this.#rootOf.has(folder)) {
      const place = await realpath(folder).catch(() => undefined);
      this.#rootOf.set(folder, place && (await findGitCheckoutRoot(place)));
    }
    return this.#rootOf.get(folder);
  }
}
