import { randomUUID } from "node:crypto";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { noteTeamOfKey, teamOfKey } from "../git-share/key-teams.ts";
import { isTreeOfTeam } from "../git-share/list-readers.ts";
import { listsOpenedBy } from "../git-share/opened-lists.ts";
import { repositoryKeyName } from "../git-share/repository-config.ts";
import { repositoryName } from "../git-share/repository-name.ts";
import { type SharedRepository, sharedTrees } from "../git-share/shared-tree.ts";
import { isKeyName, readTeamKey, saveTeamKey } from "../git-share/team-key.ts";
import { teamTag } from "../git-share/team-tag.ts";
import type { SharedRepositories } from "./hosting/shared-repositories.ts";
import type { TeamDevice } from "./relay/team-relay.ts";

type MessageOf<Type extends RelayMessage["type"]> = Extract<RelayMessage, { type: Type }>;

export interface KeyExchangeOptions {
  env: Environment;
  /** The team. */
  orgId: string;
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
    const { devices, send, env, orgId } = this.#options;
    if (devices().length === 0) return;
    const missing = new Set<string>();
    for (const repository of this.#repositories()) {
      for (const tree of await sharedTrees(repository, "sessions")) {
        const { keyId } = tree;
        if (!keyId || !isKeyName(keyId) || readTeamKey(keyId, env)) continue;
        const isByHand = keyId === repositoryKeyName(repository.root);
        if (!isByHand && (await isTreeOfTeam(tree, orgId, repository))) missing.add(keyId);
      }
    }
    for (const keyId of missing) {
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
    const { env, send, shared, orgId } = this.#options;
    const held = readTeamKey(keyId, env);
    if (!held) return;
    for (const repository of this.#repositories()) {
      if (keyId === repositoryKeyName(repository.root)) continue;
      if (!(await shared.allows(repository.root))) continue;
      if ((await teamOfKey(keyId, repository)) !== orgId) continue;
      const name = await repositoryName(repository);
      const lists = await listsOpenedBy(held, repository);
      if (!lists.some(({ index }) => index.repository === name)) continue;
      const key = held.secret.toString("base64url");
      await send(id, { type: "share.key.grant", requestId, keyId, key, at: this.#at() });
      return;
    }
  }

  /** Keeps a key that is missing here and really opens what teammates shared. */
  async take({ name }: TeamDevice, grant: MessageOf<"share.key.grant">): Promise<void> {
    const { env, log, orgId } = this.#options;
    const key = { name: grant.keyId, secret: Buffer.from(grant.key, "base64url") };
    if (readTeamKey(key.name, env)) return;
    for (const repository of this.#repositories()) {
      const lists = await listsOpenedBy(key, repository);
      if (!lists.some(({ tree }) => !tree.team || tree.team === teamTag(orgId))) continue;
      await noteTeamOfKey(key.name, orgId, repository);
      saveTeamKey(key, env);
      log(`The team key ${key.name} came from ${name ?? "a teammate"}.`);
      return;
    }
  }

  /**
   * All enabled repositories, also those that save elsewhere now: the team holds what was shared with it
   * before.
   */
  #repositories(): SharedRepository[] {
    const { env } = this.#options;
    return readEnabledRoots(env).map((root) => ({ root, env }));
  }

  #at(): string {
    return new Date(this.#options.now()).toISOString();
  }
}
