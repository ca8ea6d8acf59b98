import type { EnabledRepository } from "@quillmere/schema/bridge/repositories.ts";
import { Folder } from "lucide-react";
import { useState } from "react";
import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { outcomeOf } from "../errors/outcome.ts";
import { SettingsRow } from "../settings/settings-rows.tsx";
import type { RepositorySetup } from "./inputs.ts";

export interface EnabledRepositoryRowProps {
  repository: EnabledRepository;
  onRemove: RepositorySetup["remove"];
  onRemoved: () => void;
}

/** A repository that is saved. Removing it asks once. */
export function EnabledRepositoryRow(props: EnabledRepositoryRowProps) {
  const { repository, onRemove, onRemoved } = props;
  const { path, name } = repository;
  const [isAsking, setAsking] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const remove = async () => {
    if (!onRemove) return;
    setBusy(true);
    setError(undefined);
    const result = await outcomeOf(() => onRemove(path), "That did not work.");
    setBusy(false);
    setAsking(false);
    if (result.ok) onRemoved();
    else setError(result.message);
  };
  const asks =
    "New sessions here stop being saved. What is saved stays, and other repositories keep going.";
  return (
    <SettingsRow title={repository.repository ?? name} detail={error ?? (isAsking ? asks : path)}>
      {!onRemove && <Folder size={14} />}
      {onRemove && !isAsking && (
        <QuietButton aria-label={`Remove ${name}`} onClick={() => setAsking(true)}>
          Remove
        </QuietButton>
      )}
      {isAsking && (
        <>
          <QuietButton disabled={isBusy} onClick={() => setAsking(false)}>
            Keep
          </QuietButton>
          <SecondaryButton disabled={isBusy} onClick={() => void remove()}>
            {isBusy ? "Removing" : "Stop saving"}
          </SecondaryButton>
        </>
      )}
    </SettingsRow>
  );
}
