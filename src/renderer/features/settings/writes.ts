import type {
  ClaudeSourcePreference,
  ModelCredentialProvider,
} from "@quillmere/schema/events/models.ts";
import type { ModelKeyInput } from "@quillmere/schema/procedures/model-keys.ts";
import { type SettingsResult, settleWrite } from "@quillmere/ui/settings/settings-result.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

/**
 * What the settings change on the backend. Every refusal is an answer, in the backend's words. After
 * a write that went well, `refresh` reads what the section shows.
 */
export function settingsWrites(api: DesktopApi, refresh: () => Promise<unknown>) {
  const write = async <Data>(run: () => Promise<Data>): Promise<SettingsResult<Data>> => {
    const result = await settleWrite(run);
    if (result.ok) await refresh();
    return result;
  };
  return {
    async addModelKey(input: ModelKeyInput): Promise<SettingsResult<{ hint: string }>> {
      const isBlank = "key" in input && input.key.trim() === "";
      if (isBlank) return { ok: false, error: "Paste a key first." };
      return write(() => api.mutate("modelKeys.add", input));
    },
    removeModelKey: (provider: ModelCredentialProvider) =>
      write(() => api.mutate("modelKeys.remove", { provider })),
    setModelPreference: (claudeSource: ClaudeSourcePreference) =>
      write(() => api.mutate("modelKeys.setPreference", { claudeSource })),
    setMemoryDailyLimit: (usd: number) =>
      write(() => api.mutate("modelKeys.setMemoryDailyLimit", { usd })),
  };
}
