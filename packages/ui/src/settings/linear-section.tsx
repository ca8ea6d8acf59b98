import type { LocalLinearView } from "@quillmere/schema/bridge/linear.ts";
import { useState } from "react";
import { PrimaryButton, QuietButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { type Outcome, outcomeOf } from "../errors/outcome.ts";
import { Note } from "./note.tsx";
import styles from "./settings-form.module.css";
import { SettingsRow, SettingsRows, SettingsSectionBlock } from "./settings-rows.tsx";

type LinearAnswer = Outcome<{ view: LocalLinearView }>;

export interface LinearSectionProps {
  /** Undefined until it was read. */
  status?: LocalLinearView;
  onConnect: (key: string) => Promise<LinearAnswer>;
  onDisconnect: () => Promise<LinearAnswer>;
}

/** The person's own Linear issues, on this computer alone. */
export function LinearSection({ status, onConnect, onDisconnect }: LinearSectionProps) {
  const [answered, setAnswered] = useState<LocalLinearView>();
  const [key, setKey] = useState("");
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const view = answered ?? status;
  const settle = async (act: () => Promise<LinearAnswer>) => {
    setBusy(true);
    setError(undefined);
    const result = await outcomeOf(act, "Linear could not be reached.");
    setBusy(false);
    if (!result.ok) return setError(result.message);
    setKey("");
    setAnswered(result.view);
  };
  const isReady = !isBusy && key.trim() !== "";
  const connect = () => isReady && void settle(() => onConnect(key.trim()));
  const connected = view?.account ? `Connected as ${view.account}` : "Connected";
  return (
    <SettingsSectionBlock
      title="Linear"
      detail="Bring your Linear issues in with your own account. They stay on this computer, and the key stays in your keychain."
    >
      <SettingsRows>
        <SettingsRow title={view?.connected ? connected : "Not connected."}>
          {view?.connected && (
            <QuietButton disabled={isBusy} onClick={() => void settle(onDisconnect)}>
              Disconnect
            </QuietButton>
          )}
        </SettingsRow>
        {(!view?.connected || view.needsReconnect) && (
          <div className={styles.block}>
            {view?.needsReconnect && (
              <Note tone="fail">Linear refused this key. Paste a new one.</Note>
            )}
            <div className={styles.line}>
              <TextField
                className={styles.wide}
                type="password"
                label="Linear API key"
                placeholder="lin_api_…"
                readOnly={isBusy}
                value={key}
                onValueChange={setKey}
                onEnter={connect}
              />
              <PrimaryButton disabled={!isReady} onClick={connect}>
                {isBusy ? "Connecting" : "Connect"}
              </PrimaryButton>
            </div>
            <p>
              Create a personal API key in Linear under Settings, Security and access. The first
              sync can take a few minutes.
            </p>
          </div>
        )}
      </SettingsRows>
      {error && <Note tone="fail">{error}</Note>}
    </SettingsSectionBlock>
  );
}
