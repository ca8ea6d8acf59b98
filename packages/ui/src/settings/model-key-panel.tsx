import { MODEL_KEYS_GUIDE_URL } from "@quillmere/schema/docs-site.ts";
import type { ModelKeyStatus } from "@quillmere/schema/procedures/model-keys.ts";
import { Select } from "../controls/select.tsx";
import { UiLink } from "../links/link.tsx";
import type { ModelKeyWrites } from "./model-key-writes.ts";
import {
  claudeCodeSentence,
  claudeSourceOptions,
  providersIn,
  selectedClaudeSource,
  whoIsBilled,
} from "./model-keys.ts";
import { Note } from "./note.tsx";
import styles from "./provider-card.module.css";
import { ProviderCard } from "./provider-card.tsx";
import form from "./settings-form.module.css";
import { useWrite } from "./use-write.ts";

export interface ModelKeyPanelProps {
  status: ModelKeyStatus;
  writes: ModelKeyWrites;
  now: number;
}

/** What a hosted workspace's cloud sessions run on, and who is billed for it. */
export function ModelKeyPanel({ status, writes, now }: ModelKeyPanelProps) {
  const claudeCode = claudeCodeSentence(status);
  const isReader = status.canManage === false;
  return (
    <>
      <div className={styles.words}>
        <h3>Model keys</h3>
        <p>{whoIsBilled(status)}</p>
        {claudeCode && <p>{claudeCode}</p>}
        {!status.hostedRuns && (
          <p>
            Cloud sessions are not available in this Quillmere environment yet, so a key added here
            is not used until they are.
          </p>
        )}
        <p>
          <UiLink href={MODEL_KEYS_GUIDE_URL} className={styles.link}>
            How to set up each provider, and who is billed
          </UiLink>
        </p>
        {isReader && (
          <p>
            Only a workspace admin can add, remove or change these. Ask an admin of this workspace.
          </p>
        )}
      </div>
      {status.claudeSource && <ClaudeSource status={status} writes={writes} disabled={isReader} />}
      {providersIn(status).map((provider) => (
        <ProviderCard
          key={provider}
          provider={provider}
          status={status}
          writes={writes}
          now={now}
          disabled={isReader}
        />
      ))}
    </>
  );
}

interface ClaudeSourceProps extends Pick<ModelKeyPanelProps, "status" | "writes"> {
  disabled: boolean;
}

/** Shows what the status says: a choice counts once the backend has it. */
function ClaudeSource({ status, writes, disabled }: ClaudeSourceProps) {
  const { isBusy, error, run } = useWrite();
  const options = claudeSourceOptions(status);
  const selected = selectedClaudeSource(status);
  return (
    <div className={styles.card}>
      <div className={form.block}>
        <h3>Claude runs on</h3>
        <div className={form.line}>
          <Select
            label="Claude runs on"
            value={selected}
            options={options}
            disabled={disabled || isBusy || options.length < 2}
            onValueChange={(source) => {
              if (source !== selected) void run(() => writes.setModelPreference(source));
            }}
          />
        </div>
        <p>
          The Quillmere agent and OpenCode use this. Claude Code always runs on one of your own
          credentials. Codex uses the OpenAI card.
        </p>
        {error && <Note tone="fail">{error}</Note>}
      </div>
    </div>
  );
}
