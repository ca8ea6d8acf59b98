import { realpath } from "node:fs/promises";
import type { Environment } from "@quillmere/computer/environment.ts";
import { closestRoot } from "@quillmere/computer/files/path-within.ts";
import { gitText } from "@quillmere/computer/git/git.ts";
import { findGitCheckoutRoot } from "@quillmere/computer/git/git-checkout.ts";
import { sanitizeRemoteUrl } from "@quillmere/schema/repository.ts";

export interface RepositoriesOptions {
  env: Environment;
  /** The repositories that are captured now. */
  roots(): readonly string[];
}

/** Finds the repository of a session by the folder it began in. */
export class Repositories {
  readonly #options: RepositoriesOptions;
  /** Git is asked once, also when many sessions are read at the same time. */
  readonly #rootOf = new Map<string, Promise<string | undefined>>();
  readonly #remoteOf = new Map<string, Promise<string | undefined>>();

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
  remoteOf(root: string): Promise<string | undefined> {
    const remote = this.#remoteOf.get(root) ?? this.#askForRemote(root);
    this.#remoteOf.set(root, remote);
    return remote;
  }

  async #askForRemote(root: string): Promise<string | undefined> {
    const options = { folder: root, env: this.#options.env };
    return sanitizeRemoteUrl(await gitText(options, "remote", "get-url", "origin"));
  }

  #checkoutOf(folder: string): Promise<string | undefined> {
    const checkout = this.#rootOf.get(folder) ?? findCheckout(folder);
    this.#rootOf.set(folder, checkout);
    // Git was too busy to answer. The next one asks again.
    checkout.catch(() => this.#rootOf.delete(folder));
    return checkout;
  }
}

async function findCheckout(folder: string): Promise<string | undefined> {
  const place = await realpath(folder).catch(() => undefined);
  return place && findGitCheckoutRoot(place);
}
