import { LocalModelKeySection } from "@quillmere/ui/settings/local-model-key.tsx";
import { useBridge, useShell } from "../../shell/shell-context.ts";
import { useLocalKey } from "./use-local-key.ts";

/** On Local the person's own key; on a hosted workspace the credentials of its cloud sessions. */
export function ModelKey() {
  const { backend } = useShell();
  return backend === "local" ? <LocalKey /> : null;
}

function LocalKey() {
  const { platform } = useBridge();
  const { key, keyWrites, status, onSetLimit } = useLocalKey(true);
  if (!status) return null;
  return (
    <LocalModelKeySection
      status={key}
      platform={platform}
      spend={status.memorySpend}
      model={status.memoryModel}
      onSetLimit={onSetLimit}
      {...keyWrites}
    />
  );
}
