import type { ModelCredentialProvider } from "@quillmere/schema/events/models.ts";
import type { ModelKeyStatus } from "@quillmere/schema/procedures/model-keys.ts";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../controls/button.tsx";
import { TextArea, TextField } from "../controls/field.tsx";
import { InlineCode } from "../controls/inline-code.tsx";
import type { ModelKeyWrites } from "./model-key-writes.ts";
import { addedSentence, entryOf, rejectedSentence, removedSentence } from "./model-keys.ts";
import { type CredentialField, credentialOf, MODEL_PROVIDERS } from "./model-providers.ts";
import { Note } from "./note.tsx";
import styles from "./provider-card.module.css";
import form from "./settings-form.module.css";
import { useNoted } from "./use-noted.ts";

const REMOVAL_TIMING =
  "Removing it takes effect within a minute. A Claude Code session already running stops at its next model request unless another credential of yours can serve it; other sessions move to your next credential, or to Quillmere's key.";

export interface ProviderCardProps {
  provider: ModelCredentialProvider;
  status: ModelKeyStatus;
  writes: ModelKeyWrites;
  now: number;
  disabled: boolean;
}

/** One provider's credential. What is typed leaves the window once, and never comes back. */
export function ProviderCard({ provider, status, writes, now, disabled }: ProviderCardProps) {
  const { label, title, accepts, fields } = MODEL_PROVIDERS[provider];
  const entry = entryOf(status, provider);
  const rejected = rejectedSentence(provider, entry);
  const [typed, setTyped] = useState<Record<string, string>>({});
  const { isBusy, news, run } = useNoted();
  const isWhole = fields.every(({ name, isOptional }) => isOptional || typed[name]?.trim());
  const isReady = !disabled && !isBusy && isWhole;
  const save = async () => {
    if (!isReady) return;
    const result = await run(
      () => writes.addModelKey(credentialOf(provider, typed)),
      ({ hint }) => `Saved. ${label} accepted it, ${hint}.`,
    );
    if (result.ok) setTyped({});
  };
  const remove = () =>
    run(
      () => writes.removeModelKey(provider),
      () => removedSentence(status, provider),
    );
  return (
    <section className={styles.card} aria-label={title}>
      <header>
        <h3>{title}</h3>
        {entry.connected && (
          <>
            <div className={styles.entry}>
              <code>{entry.hint}</code>
              <span>{addedSentence(entry, now)}</span>
              <SecondaryButton
                size="small"
                disabled={disabled || isBusy}
                onClick={() => void remove()}
              >
                Remove
              </SecondaryButton>
            </div>
            {rejected && <Note tone="fail">{rejected}</Note>}
            <p>{REMOVAL_TIMING}</p>
          </>
        )}
        {provider === "bedrock" && status.bedrockSetup && <Trust {...status.bedrockSetup} />}
      </header>
      <div className={form.block}>
        <h3>{entry.connected ? "Replace it" : "Add one"}</h3>
        <div className={form.line}>
          {fields.map((field) => (
            <Field
              key={field.name}
              field={field}
              name={`${label} ${field.label}`}
              isAlone={fields.length === 1}
              value={typed[field.name] ?? ""}
              disabled={disabled}
              readOnly={isBusy}
              onChange={(text) => setTyped((before) => ({ ...before, [field.name]: text }))}
              onEnter={() => void save()}
            />
          ))}
          <PrimaryButton disabled={!isReady} onClick={() => void save()}>
            {isBusy ? `Checking with ${label}` : "Save"}
          </PrimaryButton>
        </div>
        <p>{accepts}</p>
        {news && <Note tone={news.tone}>{news.words}</Note>}
      </div>
    </section>
  );
}

const Trust = ({ trustPrincipal, externalId }: NonNullable<ModelKeyStatus["bedrockSetup"]>) => (
  <p>
    Trust {trustPrincipal ? <InlineCode>{trustPrincipal}</InlineCode> : "Quillmere's AWS account"}{" "}
    in the role's trust policy, on condition of the ExternalId <InlineCode>{externalId}</InlineCode>
    .
  </p>
);

interface FieldProps {
  field: CredentialField;
  /** Its accessible name. */
  name: string;
  /** It needs no label beside it. */
  isAlone: boolean;
  value: string;
  disabled: boolean;
  readOnly: boolean;
  onChange: (text: string) => void;
  onEnter: () => void;
}

function Field({ field, name, isAlone, onChange, onEnter, ...state }: FieldProps) {
  const { label, placeholder, isSecret, isLong } = field;
  const common = { label: name, placeholder, onValueChange: onChange, ...state };
  return (
    <div className={isAlone ? form.wide : styles.field}>
      {!isAlone && <span>{label}</span>}
      {isLong ? (
        <TextArea mono rows={3} autoComplete="off" {...common} />
      ) : (
        <TextField type={isSecret ? "password" : "text"} onEnter={onEnter} {...common} />
      )}
    </div>
  );
}
