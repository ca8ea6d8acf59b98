import {
  AUTO_FALLBACK_MODE,
  isSkipMode,
  permissionModeChoices,
  permissionModeLabel,
  permissionModeLine,
  permissionModeValue,
  REPOSITORY_DEFAULT_MODE_LABEL,
  repositoryDefaultModeLine,
  skipModeWarning,
} from "@quillmere/schema/permission-modes.ts";
import { type ReactNode, useState } from "react";
import { DangerButton, SecondaryButton } from "../controls/button.tsx";
import { ChipMenu } from "./chip-menu.tsx";
import styles from "./pickers.module.css";

/** No mode's name begins with "_". */
const REPOSITORY_DEFAULT = "__repository__";

/**
 * The chooser of a permission mode, and the note under the choosers that says what the mode does. The
 * mode that removes an agent's own checks is only chosen after a warning.
 */
export function useModeChoice(
  harness: string | undefined,
  mode: string | undefined,
  onChange: (mode: string | undefined) => void,
): { chip?: ReactNode; note?: ReactNode } {
  const [pending, setPending] = useState<{ harness: string; mode: string }>();
  const modes = harness ? permissionModeChoices(harness) : [];
  if (!harness || modes.length === 0) return {};

  const change = (next: string | undefined) => {
    setPending(undefined);
    onChange(next);
  };
  const select = (key: string) => {
    if (key === REPOSITORY_DEFAULT) change(undefined);
    else if (isSkipMode(harness, key)) setPending({ harness, mode: key });
    else change(key);
  };
  const asked = pending?.harness === harness ? pending.mode : undefined;
  const skipped = asked ?? (mode && isSkipMode(harness, mode) ? mode : undefined);
  return {
    chip: (
      <ChipMenu
        label="Permission mode"
        prefix="Mode"
        width={360}
        value={permissionModeValue(harness, mode)}
        tone={mode ? "default" : "quiet"}
        selected={mode ?? REPOSITORY_DEFAULT}
        onSelect={select}
        items={[
          {
            key: REPOSITORY_DEFAULT,
            label: REPOSITORY_DEFAULT_MODE_LABEL,
            detail: repositoryDefaultModeLine(harness),
          },
          ...modes.map(({ mode: key, label, line }) => ({ key, label, detail: line })),
        ]}
      />
    ),
    note: skipped ? (
      <SkipWarning
        harness={harness}
        mode={skipped}
        onUse={skipped === mode ? undefined : () => change(skipped)}
        onKeep={() => change(undefined)}
      />
    ) : (
      <p>{modeNote(harness, mode)}</p>
    ),
  };
}

interface SkipWarningProps {
  harness: string;
  mode: string;
  /** Left out once the mode is chosen. */
  onUse?: () => void;
  onKeep: () => void;
}

function SkipWarning({ harness, mode, onUse, onKeep }: SkipWarningProps) {
  return (
    <div role="alert" className={styles.warning}>
      <p>{skipModeWarning(harness, mode)}</p>
      <div>
        {onUse && (
          <DangerButton size="small" onClick={onUse}>
            Use {permissionModeLabel(harness, mode)}
          </DangerButton>
        )}
        <SecondaryButton size="small" onClick={onKeep}>
          {onUse ? "Keep the safer mode" : "Use the repository default"}
        </SecondaryButton>
      </div>
    </div>
  );
}

function modeNote(harness: string, mode: string | undefined): string {
  if (!mode) return repositoryDefaultModeLine(harness);
  const line = permissionModeLine(harness, mode);
  return mode === "auto" ? `${line}. ${autoFallbackNote(harness)}` : line;
}

function autoFallbackNote(harness: string): string {
  const label = permissionModeLabel(harness, AUTO_FALLBACK_MODE);
  return `If auto is off on that machine, the run uses ${label} and the session says so.`;
}
