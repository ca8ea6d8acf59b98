import type { GitHubRepositoryMark } from "@quillmere/schema/events/github-connections.ts";
import type {
  ClaudeSourcePreference,
  ModelCredentialProvider,
} from "@quillmere/schema/events/models.ts";
import type { Contract, PathInput } from "@quillmere/schema/procedures/contract.ts";
import type { ModelKeyInput } from "@quillmere/schema/procedures/model-keys.ts";
import { type SettingsResult, settleWrite } from "@quillmere/ui/settings/settings-result.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

/**
 * What the settings change on the backend. Every refusal is an answer, in the backend's words. After
 * a write that went well, `refresh` reads what the section shows; a connected tracker may have
 * changed all the same.
 */
export function settingsWrites(api: DesktopApi, refresh: () => Promise<unknown>) {
  const write = async <Data>(run: () => Promise<Data>): Promise<SettingsResult<Data>> => {
    const result = await settleWrite(run);
    if (result.ok) await refresh();
    return result;
  };
  const writeToTracker = async <Data>(run: () => Promise<Data>): Promise<SettingsResult<Data>> => {
    const result = await settleWrite(run);
    await refresh();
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

    markRepository: (fullName: string, mark: GitHubRepositoryMark) =>
      write(() => api.mutate("github.markRepository", { fullName, mark })),
    removeRepository: (fullName: string) =>
      write(() => api.mutate("github.removeRepository", { fullName })),
    restoreRepository: (fullName: string) =>
      write(() => api.mutate("github.restoreRepository", { fullName })),

    connectTracker: (wanted: PathInput<Contract, "integrations.connect">) =>
      write(() => api.mutate("integrations.connect", wanted)),
    resyncTracker: (provider: string, full: boolean) =>
      writeToTracker(() => api.mutate("integrations.resync", { provider, full })),
    disconnectTracker: (provider: string) =>
      writeToTracker(() => api.mutate("integrations.disconnect", { provider })),
    moveNativeIssues: (dryRun: boolean) =>
      writeToTracker(() => api.mutate("integrations.moveNativeIssues", { dryRun })),
  };
}
