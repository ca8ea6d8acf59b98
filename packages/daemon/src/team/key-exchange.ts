import { randomUUID } from "node:crypto";
import { readEnabledRoots } from "@quillmere/api-client/enabled-repositories.ts";
import type { Environment } from "@quillmere/auth-client/environment.ts";
import type { RelayMessage } from "@quillmere/schema/relay/messages.ts";
import { repositoryKeyName } from "../git-share/repository-config.ts";
import { isUsedIn } from "../git-share/repository-key.ts";
import { sharedTrees } from "../git-share/shared-tree.ts";
import { isKeyName, readTeamKey, saveTeamKey, type TeamKey } from "../git-share/team-key.ts";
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
 * Team keys reach a teammate's computer by themselves, for repositories that both share with the
 * team. A key that a repository's settings name is none of them: people hand it on.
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
    const missing = (await this.#usedKeys()).filter(({ keyId }) => !readTeamKey(keyId, env));
    for (const keyId of new Set(missing.map((used) => used.keyId))) {
      const request = { type: "share.key.request", requestId: randomUUID(), keyId } as const;
      await Promise.all(devices().map(({ id }) => send(id, { ...request, at: this.#at() })));
    }
  }

  /** Gives a key to a member of the team that it belongs to. */
  async answer(
    { id }: TeamDevice,
    { requestId, keyId }: MessageOf<"share.key.request">,
  ): Promise<void> {
    const { env, send } = this.#options;
    const held = readTeamKey(keyId, env);
    if (!held || !(await this.#isUsed(held))) return;
    const key = held.secret.toString("base64url");
    await send(id, { type: "share.key.grant", requestId, keyId, key, at: this.#at() });
  }

  /** Keeps a key that is missing here and really opens what teammates shared. */
  async take({ name }: TeamDevice, grant: MessageOf<"share.key.grant">): Promise<void> {
    const { env, log } = this.#options;
    const key = { name: grant.keyId, secret: Buffer.from(grant.key, "base64url") };
    if (readTeamKey(key.name, env) || !(await this.#isUsed(key))) return;
    saveTeamKey(key, env);
    log(`The team key ${key.name} came from ${name ?? "a teammate"}.`);
  }

  async #isUsed(key: TeamKey): Promise<boolean> {
    const { env } = this.#options;
    for (const { root, keyId } of await this.#usedKeys()) {
      if (keyId === key.name && (await isUsedIn({ root, env }, key))) return true;
    }
    return false;
  }

  async #usedKeys(): Promise<{ root: string; keyId: string }[]> {
    const { env, shared } = this.#options;
    const used: { root: string; keyId: string }[] = [];
    for (const root of readEnabledRoots(env)) {
      if (!(await shared.includes(root)) || repositoryKeyName(root)) continue;
      for (const { keyId } of await sharedTrees({ root, env }, "sessions")) {
        if (keyId && isKeyName(keyId)) used.push({ root, keyId });
      }
    }
    return used;
  }

  #at(): string {
    return new Date(this.#options.now()).toISOString();
  }
}
