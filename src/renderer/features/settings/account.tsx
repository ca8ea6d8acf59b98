import { PrimaryButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import {
  SettingsRow,
  SettingsRows,
  SettingsSectionBlock,
} from "@quillmere/ui/settings/settings-rows.tsx";
import { RefreshCw } from "lucide-react";
import { useUpdateStatus } from "../../frame/update-status.ts";
import { goOnAt } from "../../lib/go-on.ts";
import { quietly } from "../../lib/quietly.ts";
import { useGateAsks } from "../../screens/gate-asks.ts";
import { canCheckForUpdates, updateLine } from "../../screens/update-line.ts";
import { useBridge, useHasLeft, useShell } from "../../shell/shell-context.ts";
import { type AccountAct, accountRows } from "./account-rows.ts";
import { CommandLineRow } from "./command-line-row.tsx";

/** Where the data lives, the sign-in, and this app itself. What a click changes comes back as state. */
export function Account() {
  const bridge = useBridge();
  const state = useShell();
  const hasLeft = useHasLeft();
  const gateAsks = useGateAsks();
  const acts: Record<AccountAct, () => Promise<unknown>> = {
    ...gateAsks,
    async "sign-out"() {
      await bridge.shell.signOut();
      // Whoever is signed out has tabs of their own.
      if (!hasLeft()) goOnAt({ route: { kind: "settings", section: "account" } });
    },
  };
  return (
    <>
      <SettingsSectionBlock
        title="Backend"
        detail={
          state.backend === "local"
            ? "Using Local on this computer. Nothing leaves it except what you share."
            : "Your team's hosted workspace."
        }
      >
        <SettingsRows>
          {accountRows(state).map(({ title, detail, buttons }) => (
            <SettingsRow key={title} title={title} detail={detail}>
              {buttons.map(({ act, label, isMain, disabled }) => {
                const Button = isMain ? PrimaryButton : SecondaryButton;
                return (
                  <Button key={label} disabled={disabled} onClick={() => quietly(acts[act]())}>
                    {label}
                  </Button>
                );
              })}
            </SettingsRow>
          ))}
        </SettingsRows>
      </SettingsSectionBlock>
      <SettingsSectionBlock title="Updates">
        <SettingsRows>
          <VersionRow />
          <CommandLineRow />
        </SettingsRows>
      </SettingsSectionBlock>
    </>
  );
}

function VersionRow() {
  const { version, updates } = useBridge();
  const status = useUpdateStatus();
  return (
    <SettingsRow title="Version" detail={status && updateLine(status)}>
      <span>{version}</span>
      {status?.status === "ready" ? (
        <PrimaryButton onClick={() => quietly(updates.install())}>Restart to update</PrimaryButton>
      ) : (
        <SecondaryButton
          disabled={!canCheckForUpdates(status)}
          onClick={() => quietly(updates.check())}
        >
          <RefreshCw size={14} />
          Check for updates
        </SecondaryButton>
      )}
    </SettingsRow>
  );
}
