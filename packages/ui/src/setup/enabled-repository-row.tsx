import type { EnabledRepository } from "@quillmere/schema/bridge/repositories.ts";
import { Folder } from "lucide-react";
import { useState } from "react";
import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { type Outcome, outcomeOf } from "../errors/outcome.ts";
import { useFormInPlace } from "../keyboard/use-opener.ts";
import { SettingsRow, SettingsSwitch } from "../settings/settings-rows.tsx";
import type { RepositorySetup } from "./inputs.ts";

export interface EnabledRepositoryRowProps {
  repository: EnabledRepository;
  onRemove: RepositorySetup["remove"];
  /** None on a hosted workspace, whose people see all that is saved there. */
  onShare: RepositorySetup["share"];
  /** It was removed, or shared in another way. */
  onChanged: () => Promise<void>;
}

/** A repository that is saved. Removing it asks once. */
export function EnabledRepositoryRow(props: EnabledRepositoryRowProps) {
  const { repository, onRemove, onShare, onChanged } = props;
  const { path, name, isShared, isMissing } = repository;
  const removal = useFormInPlace();
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const change = async (write: () => Promise<Outcome>) => {
    setBusy(true);
    setError(undefined);
    const result = await outcomeOf(write, "That did not work.");
    if (result.ok) await onChanged();
    else setError(result.message);
    setBusy(false);
    removal.close();
  };
  const asksToShare = onShare !== undefined && isShared !== undefined;
  const shared = isShared ? "Shared with your team" : "Not shared";
  const gone = `Nothing is saved here: ${path} is gone. If you moved it, add it again where it is now.`;
  const where = isMissing ? gone : asksToShare ? `${shared}. ${path}` : path;
  const asks =
    "New sessions here stop being saved. What is saved stays, and other repositories keep going.";
  return (
    <SettingsRow
      title={repository.repository ?? name}
      detail={error ?? (removal.isOpen ? asks : where)}
    >
      {!onRemove && <Folder size={14} />}
      {asksToShare && !removal.isOpen && (
        <SettingsSwitch
          label={`Share ${name} with your team`}
          on={isShared}
          disabled={isBusy}
          onChange={(isOn) => void change(() => onShare(path, isOn))}
        />
      )}
      {onRemove && !removal.isOpen && (
        <QuietButton ref={removal.opener} aria-label={`Remove ${name}`} onClick={removal.open}>
          Remove
        </QuietButton>
      )}
      {removal.isOpen && onRemove && (
        <>
          <QuietButton autoFocus disabled={isBusy} onClick={removal.close}>
            Keep
          </QuietButton>
          <SecondaryButton disabled={isBusy} onClick={() => void change(() => onRemove(path))}>
            {isBusy ? "Removing" : "Stop saving"}
          </SecondaryButton>
        </>
      )}
    </SettingsRow>
  );
}
