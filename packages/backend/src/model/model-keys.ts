import type { ModelCredentialProvider } from "@quillmere/schema/events/models.ts";
import type {
  LocalModelKey,
  LocalModelProvider,
  ModelKeyInput,
  ModelKeyStatus,
} from "@quillmere/schema/procedures/model-keys.ts";
import type { Workspace } from "../read-context.ts";

/** Where model keys are kept. No key ever comes back out of it. */
export interface ModelKeys {
  /** What a computer uses for its person. */
  inUse(): Promise<ModelInUse>;
  /** Tries a key and keeps it. One that is not taken comes back with the sentence why. */
  add(
    provider: LocalModelProvider,
    key: string,
    workspace: Workspace,
  ): Promise<StoredModelKey | { refusal: string }>;
  /** Nothing when no key of this provider was kept. */
  remove(
    provider: ModelCredentialProvider,
    workspace: Workspace,
  ): Promise<{ credentialRef: string } | undefined>;
  /** Only a hosted service takes credentials of the clouds that serve models. */
  clouds?: CloudCredentials;
}

export type CloudCredential = Exclude<ModelKeyInput, { provider: LocalModelProvider }>;

export interface CloudCredentials {
  /** Tries a credential, and keeps one that works. */
  add(
    credential: CloudCredential,
    workspace: Workspace,
  ): Promise<StoredModelKey | { refusal: string }>;
  /** What the trust policy of the workspace's Bedrock role has to name. */
  bedrockSetup(workspace: Workspace): NonNullable<ModelKeyStatus["bedrockSetup"]>;
}

export interface ModelInUse {
  key?: LocalModelKey;
  addedAt?: string;
  /** The status of the provider's refusal, when it does not take the key any more. */
  rejected?: number;
  /** The model that writes notes; none while nothing may write them. */
  notesModel?: string;
  /** Whether the person pays for each call. */
  isBilled: boolean;
  /** A model, or an agent on the person's plan, reads sessions. */
  writesNotes: boolean;
  /** The listed price of a note on a session of some length, also while there is no model. */
  usdPerNote: number;
}

export interface StoredModelKey {
  /** A handle, for the log. */
  credentialRef: string;
  /** The last four characters. */
  hint: string;
  replaced: boolean;
}
