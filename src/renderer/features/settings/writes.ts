import type { LocalModelProvider } from "@quillmere/schema/procedures/model-keys.ts";
import { type SettingsResult, settleWrite } from "@quillmere/ui/settings/settings-result.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

/** What the settings change on the backend. Every refusal is an answer, in the backend's words. */
export const settingsWrites = (api: DesktopApi) => ({
  async addModelKey(input: {
    provider: LocalModelProvider;
    key: string;
  }): Promise<SettingsResult<{ hint: string }>> {
    const key = input.key.trim();
    if (key === "") return { ok: false, error: "Paste a key first." };
    return settleWrite(() => api.mutate("modelKeys.add", { ...input, key }));
  },
  removeModelKey: (provider: LocalModelProvider) =>
    settleWrite(() => api.mutate("modelKeys.remove", { provider })),
  setMemoryDailyLimit: (usd: number) =>
    settleWrite(() => api.mutate("modelKeys.setMemoryDailyLimit", { usd })),
});
