import type {
  ClaudeSourcePreference,
  ModelCredentialProvider,
} from "@quillmere/schema/events/models.ts";
import type { ModelKeyInput } from "@quillmere/schema/procedures/model-keys.ts";
import type { SettingsResult } from "./settings-result.ts";

/** Whoever shows the panel reads the status again after each of these. */
export interface ModelKeyWrites {
  addModelKey: (input: ModelKeyInput) => Promise<SettingsResult<{ hint: string }>>;
  removeModelKey: (provider: ModelCredentialProvider) => Promise<SettingsResult>;
  setModelPreference: (source: ClaudeSourcePreference) => Promise<SettingsResult>;
}
