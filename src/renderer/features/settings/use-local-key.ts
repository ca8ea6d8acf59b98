import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { LocalKeyWrites } from "@quillmere/ui/settings/local-model-key.tsx";
import { useMemo } from "react";
import { useApi } from "../../shell/shell-context.ts";
import { settingsWrites } from "./writes.ts";

/** The person's own model key on Local, read again after each change. */
export function useLocalKey(isLocal: boolean) {
  const api = useApi();
  const writes = useMemo(() => settingsWrites(api), [api]);
  const status = useScreenData(
    isLocal ? () => api.query("modelKeys.status") : undefined,
    "model-keys",
  );
  const key = status.data?.local;
  const thenRead = async <Result extends { ok: boolean }>(write: Promise<Result>) => {
    const result = await write;
    if (result.ok) await status.reload();
    return result;
  };
  const keyWrites: LocalKeyWrites = {
    onAdd: (input) => thenRead(writes.addModelKey(input)),
    onRemove: () =>
      thenRead(writes.removeModelKey(key?.provider === "openai" ? "openai" : "anthropic")),
  };
  return { key, keyWrites };
}
