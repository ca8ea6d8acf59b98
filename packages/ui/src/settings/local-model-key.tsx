import type {
  LocalModelKey,
  LocalModelProvider,
  MemorySpend,
} from "@quillmere/schema/procedures/model-keys.ts";
import { type PropsWithChildren, useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { Segmented } from "../controls/segmented.tsx";
import {
  keyStorageSentence,
  LOCAL_KEY_PURPOSE,
  LOCAL_PROVIDERS,
  localKeyLine,
  localKeySourceLine,
  OWN_MODEL,
  providerLabel,
} from "./local-key-words.ts";
import { MemorySpendRow, type SetLimit } from "./memory-spend.tsx";
import { Note } from "./note.tsx";
import styles from "./settings-form.module.css";
import type { SettingsResult } from "./settings-result.ts";
import { SettingsRow, SettingsRows, SettingsSectionBlock } from "./settings-rows.tsx";
import { useNoted } from "./use-noted.ts";

/** Whoever shows the form reads the key in use again after each of these. */
export interface LocalKeyWrites {
  /** Answers the saved key's last four characters. */
  onAdd: (input: {
    provider: LocalModelProvider;
    key: string;
  }) => Promise<SettingsResult<{ hint: string }>>;
  onRemove: () => Promise<SettingsResult>;
}

export interface LocalModelKeySectionProps extends LocalKeyWrites {
  /** The key in use. */
  status?: LocalModelKey;
  /** The system's word for itself. */
  platform: string;
  spend?: MemorySpend;
  /** The model that writes memories. */
  model?: string;
  onSetLimit?: SetLimit;
}

export const LocalModelKeySection = (props: LocalModelKeySectionProps) => (
  <SettingsSectionBlock title="Model key" detail={LOCAL_KEY_PURPOSE}>
    <LocalModelKeyForm {...props}>
      <p>{OWN_MODEL}</p>
    </LocalModelKeyForm>
  </SettingsSectionBlock>
);

/** The person's own model key. The typed one leaves the window once, and never comes back. */
export function LocalModelKeyForm(props: PropsWithChildren<LocalModelKeySectionProps>) {
  const { status, platform, spend, model, onSetLimit, onAdd, onRemove, children } = props;
  const [provider, setProvider] = useState<LocalModelProvider>(
    status?.provider === "openai" ? "openai" : "anthropic",
  );
  const [key, setKey] = useState("");
  const { isBusy, news, run } = useNoted();
  const { label, placeholder } =
    LOCAL_PROVIDERS.find(({ value }) => value === provider) ?? LOCAL_PROVIDERS[0] ?? {};
  const isReady = !isBusy && key.trim() !== "";
  const save = async () => {
    if (!isReady) return;
    const result = await run(
      () => onAdd({ provider, key: key.trim() }),
      ({ hint }) => `Saved. ${label} accepted the key ending in ${hint}.`,
    );
    if (result.ok) setKey("");
  };
  const remove = () => run(onRemove, () => "Removed. Memory and Wendrel wait for a key again.");
  return (
    <SettingsRows>
      {status ? (
        <SettingsRow title={localKeyLine(status)} detail={localKeySourceLine(status)}>
          {status.source === "settings" && (
            <SecondaryButton disabled={isBusy} onClick={() => void remove()}>
              Remove
            </SecondaryButton>
          )}
        </SettingsRow>
      ) : (
        <SettingsRow title="No key yet." />
      )}
      <div className={styles.block}>
        <h3>{status ? "Replace the key" : "Add a key"}</h3>
        <div className={styles.line}>
          <Segmented
            label="Provider"
            value={provider}
            options={LOCAL_PROVIDERS}
            onChange={setProvider}
          />
          <TextField
            className={styles.wide}
            type="password"
            label={`${label} API key`}
            placeholder={placeholder}
            readOnly={isBusy}
            value={key}
            onValueChange={setKey}
            onEnter={() => void save()}
          />
          <PrimaryButton disabled={!isReady} onClick={() => void save()}>
            {isBusy ? `Checking with ${providerLabel(provider)}` : "Save key"}
          </PrimaryButton>
        </div>
        <p>{keyStorageSentence(platform)}</p>
        {children}
        {news && <Note tone={news.tone}>{news.words}</Note>}
      </div>
      {spend?.billed && <MemorySpendRow spend={spend} model={model} onSetLimit={onSetLimit} />}
    </SettingsRows>
  );
}
