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
import type { ClaudeSourcePreference } from "@quillmere/schema/events/models.ts";
import type { LocalModelProvider } from "@quillmere/schema/procedures/model-keys.ts";

/** The service's own model, and the keys that workspaces gave it. They are gone when it stops. */
export class HostedModels implements ModelKeys {
  readonly #env: Environment;
  readonly #keys = new Map<string, { credentialRef: string; access: ModelAccess }>();

  /** `env` names the service's own model as it does a computer's. */
  constructor(env: Environment) {
    this.#env = env;
  }

  modelOf({ workspaceId }: Workspace, source: ClaudeSourcePreference = "platform"): ModelPort {
    const access = async () =>
      source === "platform"
        ? accessInEnvironment(this.#env)?.access
        : this.#keys.get(`${workspaceId} ${source}`)?.access;
    return modelPortWith({ access, noteRejected: async () => undefined });
  }

  async inUse() {
    return { isBilled: false, writesNotes: false, usdPerNote: 0 };
  }

  async add(
    provider: LocalModelProvider,
    key: string,
    { workspaceId }: Workspace,
  ): Promise<StoredModelKey | { refusal: string }> {
    const access = accessWith(provider, key, this.#env);
    const refusal = await keyHurdle({ ...access, provider });
    if (refusal) return { refusal };
    const place = `${workspaceId} ${provider}`;
    const replaced = this.#keys.has(place);
    const credentialRef = randomUUID();
    this.#keys.set(place, { credentialRef, access });
    return { credentialRef, hint: `…${hintOf(key)}`, replaced };
  }

  async remove(provider: LocalModelProvider, { workspaceId }: Workspace) {
    const place = `${workspaceId} ${provider}`;
    const kept = this.#keys.get(place);
    this.#keys.delete(place);
    return kept && { credentialRef: kept.credentialRef };
  }
}
