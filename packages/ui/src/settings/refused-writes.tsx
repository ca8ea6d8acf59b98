import type { RefusedWrites } from "@quillmere/schema/bridge/outbox.ts";
import { plural } from "@quillmere/schema/words.ts";
import { useState } from "react";
import { DangerButton, QuietButton, SecondaryButton } from "../controls/button.tsx";
import { outcomeOf } from "../errors/outcome.ts";
import { useFormInPlace } from "../keyboard/use-opener.ts";
import { SettingsRow, SettingsRows, SettingsSectionBlock } from "./settings-rows.tsx";

export interface RefusedWritesSectionProps {
  /** Null when there are none. */
  refused: RefusedWrites | null;
  /** Each rejects with the reason. */
  onRetry: () => Promise<unknown>;
  onDiscard: () => Promise<unknown>;
}

/** Writes that the service did not take. They wait here for the person's word. */
export function RefusedWritesSection(props: RefusedWritesSectionProps) {
  const { refused, onRetry, onDiscard } = props;
  const discarding = useFormInPlace();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  if (!refused) return null;
  const { count, reasons } = refused;
  const run = async (act: () => Promise<unknown>) => {
    setBusy(true);
    setError(undefined);
    const result = await outcomeOf(async () => {
      await act();
      return { ok: true };
    }, "That did not work. Try again.");
    setBusy(false);
    discarding.close();
    if (!result.ok) setError(result.message);
  };
  const question = `Discard ${count === 1 ? "it" : `all ${count}`}? Your workspace will not get them.`;
  return (
    <SettingsSectionBlock
      title="Not accepted"
      detail="Saved on this computer, but refused by your workspace. They hold nothing else up."
    >
      <SettingsRows>
        <SettingsRow
          title={`${plural(count, "write was", "writes were")} refused.`}
          detail={error ?? (discarding.isOpen ? question : reasons.join(" "))}
        >
          {discarding.isOpen ? (
            <>
              <DangerButton disabled={isBusy} onClick={() => void run(onDiscard)}>
                Discard
              </DangerButton>
              <SecondaryButton autoFocus disabled={isBusy} onClick={discarding.close}>
                Cancel
              </SecondaryButton>
            </>
          ) : (
            <>
              <SecondaryButton disabled={isBusy} onClick={() => void run(onRetry)}>
                Send again
              </SecondaryButton>
              <QuietButton ref={discarding.opener} disabled={isBusy} onClick={discarding.open}>
                Discard
              </QuietButton>
            </>
          )}
        </SettingsRow>
      </SettingsRows>
    </SettingsSectionBlock>
  );
}
