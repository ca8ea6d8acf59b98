import { randomUUID } from "node:crypto";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { repositoryKeyName } from "../git-share/repository-config.ts";
import { listsOpenedBy, repositoryName } from "../git-share/repository-key.ts";
import { type SharedRepository, sharedTrees } from "../git-share/shared-tree.ts";
import { isKeyName, readTeamKey, saveTeamKey } from "../git-share/team-key.ts";
import type { SharedRepositories } from "./hosting/shared-repositories.ts";
import type { TeamDevice } from "./relay/team-relay.ts";

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;

export interface KeyExchangeOptions {
  env: Environment;
  shared: SharedRepositories;
  devices(): TeamDevice[];
  send(device: string, message: RelayMessage): Promise<boolean>;
  now(): number;
  log(line: string): void;
}

/**
 * Team keys reach a teammate's computer by themselves, for repositories of the team that the other
 * shares. A key that a repository's settings name is none of them: people hand it on.
 */
export class KeyExchange {
  readonly #options: KeyExchangeOptions;

  constructor(options: KeyExchangeOptions) {
    this.#options = options;
  }

  /** Asks for the keys that are missing here. */
  async ask(): Promise<void> {
    const { devices, send, env } = this.#options;
    if (devices().length === 0) return;
    const used: string[] = [];
    for (const repository of this.#repositories()) {
      const trees = await sharedTrees(repository, "sessions");
      used.push(...trees.flatMap(({ keyId }) => (keyId && isKeyName(keyId) ? [keyId] : [])));
    }
    for (const keyId of new Set(used)) {
      if (readTeamKey(keyId, env)) continue;
      const request = { type: "share.key.request", requestId: randomUUID(), keyId } as const;
      await Promise.all(devices().map(({ id }) => send(id, { ...request, at: this.#at() })));
    }
  }

  /**
   * Gives a key to a member of the team that it belongs to. A list that somebody copied here from
   * another repository gives away no key of that one.
   */
  async answer(
    { id }: TeamDevice,
    { requestId, keyId }: MessageOf<"share.key.request">,
  ): Promise<void> {
    const { env, send, shared } = this.#options;
    const held = readTeamKey(keyId, env);
    if (!held) return;
    for (const repository of this.#repositories()) {
      if (!(await shared.includes(repository.root))) continue;
      const name = await repositoryName(repository);
      const lists = await listsOpenedBy(held, repository);
      if (!lists.some((list) => list.repository === name)) continue;
      const key = held.secret.toString("base64url");
      await send(id, { type: "share.key.grant", requestId, keyId, key, at: this.#at() });
      return;
    }
  }

  /** Keeps a key that is missing here and really opens what teammates shared. */
  async take({ name }: TeamDevice, grant: MessageOf<"share.key.grant">): Promise<void> {
    const { env, log } = this.#options;
    const key = { name: grant.keyId, secret: Buffer.from(grant.key, "base64url") };
    if (readTeamKey(key.name, env)) return;
    for (const repository of this.#repositories()) {
      if ((await listsOpenedBy(key, repository)).length === 0) continue;
      saveTeamKey(key, env);
      log(`The team key ${key.name} came from ${name ?? "a teammate"}.`);
      return;
    }
  }

  /** Those of the team. Whoever shares nothing of their own still reads what the others share. */
  #repositories(): SharedRepository[] {
    const { env, shared } = this.#options;
    return readEnabledRoots(env)
      .filter((root) => shared.isOfTeam(root) && !repositoryKeyName(root))
      .map((root) => ({ root, env }));
  }

  #at(): string {
    return new Date(this.#options.now()).toISOString();
  }
}
