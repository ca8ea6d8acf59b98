import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { LocalKeyWrites } from "@quillmere/ui/settings/local-model-key.tsx";
import type { SettingsResult } from "@quillmere/ui/settings/settings-result.ts";
import { useMemo } from "react";
import { useApi } from "../../shell/shell-context.ts";
import { settingsWrites } from "./writes.ts";

/** The person's own model key on Local, read again after each change. */
export function useLocalKey(isLocal: boolean) {
  const api = useApi();
  const writes = useMemo(() => settingsWrites(api), [api]);
  const { data: status, reload } = useScreenData(
    isLocal ? () => api.query("modelKeys.status") : undefined,
    "model-keys",
  );
  const key = status?.local;
  const thenRead = async <Data>(write: Promise<SettingsResult<Data>>) => {
    const result = await write;
    if (result.ok) await reload();
    return result;
  };
  const keyWrites: LocalKeyWrites = {
    onAdd: (input) => thenRead(writes.addModelKey(input)),
    onRemove: () =>
      thenRead(writes.removeModelKey(key?.provider === "openai" ? "openai" : "anthropic")),
  };
  return {
    key,
    keyWrites,
    status,
    onSetLimit: (usd: number) => thenRead(writes.setMemoryDailyLimit(usd)),
  };
}
