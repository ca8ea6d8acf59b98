import { Select } from "../controls/select.tsx";
import { type LocalWorkspaceChoices, localWorkspaceRow } from "./choices.ts";
import type { PickedRepository } from "./inputs.ts";

export interface LocalWorkspaceSelectProps {
  repository: PickedRepository;
  choices: LocalWorkspaceChoices;
  /** The person's answer, when there is one. */
  chosen?: string;
  disabled?: boolean;
  onChange: (workspace: string) => void;
}

/** Which Local workspace one repository saves to. */
export function LocalWorkspaceSelect(props: LocalWorkspaceSelectProps) {
  const { repository, choices, chosen, disabled, onChange } = props;
  const { options, initial } = localWorkspaceRow(repository, choices);
  const { unchosen } = choices;
  const none =
    unchosen !== undefined && !repository.localWorkspace ? [{ value: "", label: unchosen }] : [];
  return (
    <Select
      label={`Workspace for ${repository.name}`}
      value={chosen ?? initial}
      disabled={disabled}
      options={[...none, ...options.map(({ orgId, name }) => ({ value: orgId, label: name }))]}
      onValueChange={onChange}
    />
  );
}
