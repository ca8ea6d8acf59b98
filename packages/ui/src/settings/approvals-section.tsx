import type { RuntimeApproval } from "@quillmere/schema/bridge/machine.ts";
import { permissionModeLabel, permissionModeLine } from "@quillmere/schema/permission-modes.ts";
import { harnessById } from "@quillmere/session-runtime/harnesses.ts";
import { QuietButton } from "../controls/button.tsx";
import { ChipMenu } from "../dispatch/chip-menu.tsx";
import { AgentGlyph } from "../marks/agent.tsx";
import styles from "./approvals-section.module.css";
import { defaultModeChoices } from "./machine-words.ts";
import { Note } from "./note.tsx";
import type { SettingsResult } from "./settings-result.ts";
import { SettingsEmpty, SettingsRows, SettingsSectionBlock } from "./settings-rows.tsx";
import { useWrite } from "./use-write.ts";

export interface ApprovalsSectionProps {
  /** Undefined until they were read. */
  approvals?: readonly RuntimeApproval[];
  onRevoke: (approval: RuntimeApproval) => Promise<SettingsResult>;
  onSetMode: (approval: RuntimeApproval) => Promise<SettingsResult>;
}

/** Which repositories and agents may run here, and how freely. */
export const ApprovalsSection = ({ approvals, onRevoke, onSetMode }: ApprovalsSectionProps) => (
  <SettingsSectionBlock
    title="Approved to run here"
    detail="Each repository and agent is approved the first time a run is sent here, and runs in its default mode unless you pick another for one run. Revoke one and the next run there asks again."
  >
    {!approvals && <p className={styles.reading}>Reading approvals.</p>}
    {approvals?.length === 0 && (
      <SettingsEmpty
        title="Nothing approved yet"
        body="A repository and agent appear here once you allow a run of theirs on this machine."
      />
    )}
    {approvals && approvals.length > 0 && (
      <SettingsRows menus>
        {approvals.map((approval) => (
          <ApprovalRow
            key={`${approval.repository} ${approval.harness}`}
            approval={approval}
            onRevoke={onRevoke}
            onSetMode={onSetMode}
          />
        ))}
      </SettingsRows>
    )}
  </SettingsSectionBlock>
);

interface ApprovalRowProps extends Pick<ApprovalsSectionProps, "onRevoke" | "onSetMode"> {
  approval: RuntimeApproval;
}

function ApprovalRow({ approval, onRevoke, onSetMode }: ApprovalRowProps) {
  const { repository, harness, mode } = approval;
  const { isBusy, error, run } = useWrite();
  const means = permissionModeLine(harness, mode);
  return (
    <div className={styles.approval}>
      <AgentGlyph agent={harness} muted />
      <code title={repository}>{repository}</code>
      <span>{harnessById(harness)?.label ?? harness}</span>
      <p title={means}>{means}</p>
      <ChipMenu
        label={`Default mode for ${repository}`}
        prefix="Mode"
        value={permissionModeLabel(harness, mode)}
        selected={mode}
        width={360}
        align="right"
        disabled={isBusy}
        items={defaultModeChoices(approval).map((choice) => ({
          key: choice.mode,
          label: choice.label,
          detail: choice.line,
        }))}
        onSelect={(chosen) => {
          if (chosen !== mode) void run(() => onSetMode({ ...approval, mode: chosen }));
        }}
      />
      <QuietButton disabled={isBusy} onClick={() => void run(() => onRevoke(approval))}>
        Revoke
      </QuietButton>
      {error && (
        <div className={styles.error}>
          <Note tone="fail">{error}</Note>
        </div>
      )}
    </div>
  );
}
