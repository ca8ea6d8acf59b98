import { useNow } from "@quillmere/ui/format/time.tsx";
import { LocalModelKeySection } from "@quillmere/ui/settings/local-model-key.tsx";
import { ModelKeyPanel } from "@quillmere/ui/settings/model-key-panel.tsx";
import { SectionData } from "@quillmere/ui/settings/section-data.tsx";
import { SettingsSectionBlock } from "@quillmere/ui/settings/settings-rows.tsx";
import { useBridge, useShell } from "../../shell/shell-context.ts";
import { useModelKeys } from "./use-model-keys.ts";

/** On Local the person's own key; on a hosted workspace the credentials of its cloud sessions. */
export function ModelKey() {
  const { platform } = useBridge();
  const { backend } = useShell();
  const now = useNow();
  const { status: read, writes, keyWrites } = useModelKeys();
  return (
    <SectionData from={read} title="Model key">
      {(status) =>
        backend === "local" ? (
          <LocalModelKeySection
            status={status.local}
            platform={platform}
            spend={status.memorySpend}
            model={status.memoryModel}
            onSetLimit={writes.setMemoryDailyLimit}
            {...keyWrites}
          />
        ) : (
          <SettingsSectionBlock
            title="Models"
            detail="The model credentials cloud sessions in this workspace run on, and who is billed for them."
          >
            <ModelKeyPanel status={status} writes={writes} now={now} />
          </SettingsSectionBlock>
        )
      }
    </SectionData>
  );
}
