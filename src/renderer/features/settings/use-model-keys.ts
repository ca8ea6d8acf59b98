import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { LocalKeyWrites } from "@quillmere/ui/settings/local-model-key.tsx";
import { MODEL_KEY_UNREADABLE } from "@quillmere/ui/settings/model-keys.ts";
import { useMemo } from "react";
import { useApi } from "../../shell/shell-context.ts";
import { settingsWrites } from "./writes.ts";

/** The model keys of the backend on show, read again after each change. */
export function useModelKeys(isReady = true) {
  const api = useApi();
  const status = useScreenData(
    isReady ? () => api.query("modelKeys.status").catch(() => MODEL_KEY_UNREADABLE) : undefined,
    "model-keys",
  );
  const { data, reload } = status;
  const writes = useMemo(() => settingsWrites(api, reload), [api, reload]);
  const ownProvider = data?.local?.provider === "openai" ? "openai" : "anthropic";
  const keyWrites: LocalKeyWrites = {
    onAdd: writes.addModelKey,
    onRemove: () => writes.removeModelKey(ownProvider),
  };
  return { status, writes, keyWrites };
}
