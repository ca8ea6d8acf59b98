/*
 * Lays out the settings that need no feature: where the workspace lives, the account and the app's
 * updates. Each section reads the state it needs through hooks and asks for changes through the
 * bridge. The clicks do not use the answers they get, so a change becomes visible when the shell
 * state or update status does.
 */
import { PrimaryButton, SecondaryButton } from "@quillmere/ui/controls/button.tsx";
import { PageHeader } from "@quillmere/ui/screen/page-header.tsx";
import { SettingsColumn } from "@quillmere/ui/settings/settings-frame.tsx";
import { SettingsRows, SettingsSectionBlock } from "@quillmere/ui/settings/settings-rows.tsx";
import { RefreshCw } from "lucide-react";
import type { ReactNode } from "react";
import { canSwitchTo } from "../../shared/shell-state.ts";
import { useUpdateStatus } from "../frame/update-status.ts";
import { quietly } from "../lib/quietly.ts";
import { useBridge, useShell } from "../shell/shell-context.ts";
import { hostOf, whoLine } from "./gate-model.ts";
import styles from "./plain-settings.module.css";
import { canCheckForUpdates, updateLine } from "./update-line.ts";

/** The few settings that the window itself can offer. */
export function PlainSettings() {
  const { version } = useBridge();
  return (
    <div className={styles.screen} data-testid="screen-settings">
      <PageHeader title="Settings" detail={`Quillmere ${version}`} />
      <SettingsColumn>
        <WorkspaceSection />
        <AccountSection />
        <UpdatesSection />
      </SettingsColumn>
    </div>
  );
}

function WorkspaceSection() {
  const { shell } = useBridge();
  const state = useShell();
  // The whole state is kept besides its parts, because canSwitchTo judges by all of it.
  const { backend, apiUrl, workspace } = state;
  const isLocal = backend === "local";
  // The backend not in use, which is the only one the button can offer. On "hosted" the row reads
  // "Hosted, " with the host, and the button says "Use Local" if the switch is possible.
  const other = isLocal ? "hosted" : "local";
  const hosted = apiUrl ? hostOf(apiUrl) : "not configured";
  return (
    <Section title="Workspace">
      <Row label="Where it lives" value={isLocal ? "Local, on this device" : `Hosted, ${hosted}`}>
        {canSwitchTo(other, state) && (
          <SecondaryButton onClick={() => quietly(shell.switchBackend(other))}>
            {isLocal ? "Use hosted" : "Use Local"}
          </SecondaryButton>
        )}
      </Row>
      {workspace.name && <Row label="Name" value={workspace.name} />}
    </Section>
  );
}

function AccountSection() {
  const { shell } = useBridge();
  const { backend, auth } = useShell();
  // A local workspace shows no account. The return comes after the hooks, which must run in the
  // same order on each render.
  if (backend !== "hosted") return null;
  // Serves both the first sign-in and the switch, so the person is asked to choose an account in
  // either case. Any status but "signed-in", such as "signing-in", gets the row that says "Not
  // signed in".
  const signIn = () => quietly(shell.signIn({ chooseAccount: true }));
  return (
    <Section title="Account">
      {auth.status === "signed-in" ? (
        <Row label="Signed in as" value={whoLine(auth.user)}>
          <SecondaryButton onClick={signIn}>Not you? Switch account</SecondaryButton>
          <SecondaryButton onClick={() => quietly(shell.signOut())}>Sign out</SecondaryButton>
        </Row>
      ) : (
        <Row label="Not signed in">
          <PrimaryButton onClick={signIn}>Sign in</PrimaryButton>
        </Row>
      )}
    </Section>
  );
}

function UpdatesSection() {
  const { version, updates } = useBridge();
  // While this is undefined there is no foot, and the check button is disabled because
  // canCheckForUpdates refuses undefined. At "ready" the button to install takes the place of the
  // check; at "downloading" the check stays in view but disabled.
  const update = useUpdateStatus();
  return (
    <Section
      title="Updates"
      foot={update && <span data-testid="update-status">{updateLine(update)}</span>}
    >
      <Row label="Version" value={version}>
        {update?.status === "ready" ? (
          <PrimaryButton onClick={() => quietly(updates.install())}>
            Restart to update
          </PrimaryButton>
        ) : (
          <SecondaryButton
            disabled={!canCheckForUpdates(update)}
            onClick={() => quietly(updates.check())}
          >
            <RefreshCw size={14} />
            Check for updates
          </SecondaryButton>
        )}
      </Row>
    </Section>
  );
}

interface SectionProps {
  title: string;
  foot?: ReactNode;
  children: ReactNode;
}

/**
 * The foot stands below the rows, not among them. A caller with nothing to say passes undefined,
 * and no empty paragraph is left behind.
 */
function Section({ title, foot, children }: SectionProps) {
  return (
    <SettingsSectionBlock title={title}>
      <SettingsRows>{children}</SettingsRows>
      {foot && <p className={styles.foot}>{foot}</p>}
    </SettingsSectionBlock>
  );
}

interface RowProps {
  label: string;
  value?: string;
  /** What can be done about it. */
  children?: ReactNode;
}

/**
 * The span for the value is drawn even without one, as in the "Not signed in" row, so the buttons
 * keep their position among the row's children.
 */
function Row({ label, value, children }: RowProps) {
  return (
    <div className={styles.row}>
      <span className={styles.label}>{label}</span>
      <span className={styles.value}>{value}</span>
      {children}
    </div>
  );
}
