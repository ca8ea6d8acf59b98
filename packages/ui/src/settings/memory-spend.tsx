import type { MemorySpend } from "@quillmere/schema/procedures/model-keys.ts";
import { useId, useState } from "react";
import { SecondaryButton } from "../controls/button.tsx";
import { TextField } from "../controls/field.tsx";
import { dailyLimit, memoryPausedLine, memorySpendLine } from "./local-key-words.ts";
import { Note } from "./note.tsx";
import styles from "./settings-form.module.css";
import type { SettingsResult } from "./settings-result.ts";
import { useWrite } from "./use-write.ts";

export type SetLimit = (usd: number) => Promise<SettingsResult>;

export interface MemorySpendRowProps {
  spend: MemorySpend;
  model?: string;
  onSetLimit?: SetLimit;
}

/** What memories cost the person, and how much a day may cost. */
export function MemorySpendRow({ spend, model, onSetLimit }: MemorySpendRowProps) {
  return (
    <div className={styles.block}>
      <h3>Memory spend</h3>
      <p>{memorySpendLine(spend)}</p>
      {model && <p>Written by {model}, on your key.</p>}
      {spend.paused && <Note tone="fail">{memoryPausedLine(spend)}</Note>}
      {onSetLimit && <LimitForm limitUsd={spend.limitUsd} onSetLimit={onSetLimit} />}
    </div>
  );
}

function LimitForm({ limitUsd, onSetLimit }: { limitUsd: number; onSetLimit: SetLimit }) {
  const [text, setText] = useState(limitUsd.toFixed(2));
  const { isBusy, error, run } = useWrite();
  const id = useId();
  const usd = dailyLimit(text);
  const isReady = !isBusy && usd !== undefined;
  const save = () => isReady && void run(() => onSetLimit(usd));
  return (
    <>
      <div className={styles.line}>
        <label htmlFor={id}>Daily limit in dollars</label>
        <TextField
          id={id}
          className={styles.amount}
          inputMode="decimal"
          value={text}
          onValueChange={setText}
          onEnter={save}
        />
        <SecondaryButton disabled={!isReady} onClick={save}>
          Save
        </SecondaryButton>
      </div>
      {error && <Note tone="fail">{error}</Note>}
    </>
  );
}
