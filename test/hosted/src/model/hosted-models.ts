/*
 * Gives each workspace a model port, backed by the service's own model from the environment or by
 * a credential that the workspace added. Direct keys and cloud credentials both end in one map
 * through the same private method, under the workspace's id and the provider. Ports look in that
 * map each time they need access, so adding or removing a credential takes effect on ports handed
 * out before. When a provider rejects a credential, the port reports it through the callback given
 * to the constructor.
 */
import { randomUUID } from "node:crypto";
import type { ModelKeys, StoredModelKey } from "@quillmere/backend/model/model-keys.ts";
import type { ModelPort } from "@quillmere/backend/model/model-port.ts";
import type { Workspace } from "@quillmere/backend/read-context.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import {
  accessInEnvironment,
  accessWith,
  hintOf,
  type ModelAccess,
} from "@quillmere/daemon/model/model-access.ts";
import { modelPortWith } from "@quillmere/daemon/model/model-ports.ts";
import { keyHurdle } from "@quillmere/daemon/model/try-key.ts";
import type {
  ClaudeSourcePreference,
  ModelCredentialProvider,
  ModelCredentialRejectedPayload,
} from "@quillmere/schema/events/models.ts";
import type { LocalModelProvider } from "@quillmere/schema/procedures/model-keys.ts";
import { scriptedClouds } from "./cloud-credentials.ts";

interface KeptCredential {
  credentialRef: string;
  hint: string;
  /** None for a cloud while the service has no model of its own, which plays it. */
  access: ModelAccess | undefined;
}

/** A provider no longer takes the credential of a workspace. */
export type OnRejected = (
  workspace: Workspace,
  refused: Omit<ModelCredentialRejectedPayload, "workspaceId">,
) => Promise<void>;

/** The service's own model, and the keys that workspaces gave it. They are gone when it stops. */
export class HostedModels implements ModelKeys {
  readonly #env: Environment;
  readonly #onRejected: OnRejected;
  /**
   * Keyed by workspace id, a blank and the provider, so a workspace has at most one credential per
   * provider.
   */
  readonly #keys = new Map<string, KeptCredential>();

  /** `env` names the service's own model as it does a computer's. */
  constructor(env: Environment, onRejected: OnRejected) {
    this.#env = env;
    this.#onRejected = onRejected;
  }

  /**
   * This field is set before the constructor's body runs, when #env is still undefined. The
   * environment must therefore be read inside the callback, which runs on a later add.
   */
  readonly clouds = scriptedClouds(({ provider }, secret, workspace) =>
    this.#keep(provider, secret, workspace, accessInEnvironment(this.#env)?.access),
  );

  modelOf(workspace: Workspace, source: ClaudeSourcePreference = "platform"): ModelPort {
    if (source === "platform") {
      return modelPortWith({
        access: async () => accessInEnvironment(this.#env)?.access,
        // The service's own model has no workspace credential behind it, so there is nothing to
        // report.
        noteRejected: async () => undefined,
      });
    }
    // A function and not a value, so that each use sees the credential kept at that moment.
    const kept = () => this.#keys.get(`${workspace.workspaceId} ${source}`);
    return modelPortWith({
      access: async () => kept()?.access,
      noteRejected: async (_, status) => {
        const { credentialRef, hint: credentialHint } = kept() ?? {};
        // The credential may have been removed while a call was under way; then no event is sent.
        if (!credentialRef || !credentialHint) return;
        await this.#onRejected(workspace, {
          provider: source,
          credentialRef,
          credentialHint,
          status,
        });
      },
    });
  }

  async inUse() {
    return { isBilled: false, writesNotes: false, usdPerNote: 0 };
  }

  async add(
    provider: LocalModelProvider,
    key: string,
    workspace: Workspace,
  ): Promise<StoredModelKey | { refusal: string }> {
    const access = accessWith(provider, key, this.#env);
    // The key is tried before it is kept, so a refused key leaves the earlier one in place.
    const refusal = await keyHurdle({ ...access, provider });
    if (refusal) return { refusal };
    return this.#keep(provider, key, workspace, access);
  }

  async remove(provider: ModelCredentialProvider, { workspaceId }: Workspace) {
    const place = `${workspaceId} ${provider}`;
    // Read before the delete, as the answer names the credential that was removed. With none kept
    // the answer is undefined.
    const kept = this.#keys.get(place);
    this.#keys.delete(place);
    return kept && { credentialRef: kept.credentialRef };
  }

  #keep(
    provider: ModelCredentialProvider,
    secret: string,
    { workspaceId }: Workspace,
    access: ModelAccess | undefined,
  ): StoredModelKey {
    const place = `${workspaceId} ${provider}`;
    // Must be asked before the set below, or it would be true for a first credential too.
    const replaced = this.#keys.has(place);
    // Each credential gets a new reference, even when the same secret is added again. Only the
    // hint and the reference are returned; access stays in the map.
    const kept = { credentialRef: randomUUID(), hint: `…${hintOf(secret)}`, access };
    this.#keys.set(place, kept);
    return { credentialRef: kept.credentialRef, hint: kept.hint, replaced };
  }
}
