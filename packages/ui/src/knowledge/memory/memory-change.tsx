import type { MemorySettingsView, MemorySetup } from "@quillmere/schema/procedures/memory.ts";
import { useState } from "react";
import { PrimaryButton, SecondaryButton } from "../../controls/button.tsx";
import { Segmented } from "../../controls/segmented.tsx";
import { useKnowledge } from "../knowledge-host.tsx";
import { useAct } from "../use-act.ts";
import {
  confirmLabel,
  costLine,
  currentSetup,
  isOn,
  isSame,
  setupName,
  startsSentence,
} from "./memory-model.ts";
import styles from "./memory-pane.module.css";

/** Moves the workspace to another setup. Its price and effect are read before anything is written. */
export function MemoryChange({ view }: { view: MemorySettingsView }) {
  const { host, writes } = useKnowledge();
  const [picked, setPicked] = useState<MemorySetup>();
  const { isBusy, error, run, clear } = useAct("Could not change memory.");
  const current = currentSetup(view);
  const shown = picked ?? current;
  const isPending = picked && !isSame(picked, view);

  const pick = (id: string) => {
    clear();
    const chosen = view.setups.find((setup) => setup.id === id);
    setPicked(chosen?.id === current?.id ? undefined : chosen);
  };
  const confirm = async ({ active, shadow }: MemorySetup) => {
    if (!(await run(() => writes.setUpMemory({ active, shadow })))) return;
    setPicked(undefined);
    host.refresh();
  };
  return (
    <section aria-label="Change" className={styles.part}>
      <h3>Change</h3>
      <div>
        <Segmented
          label="Memory"
          className={styles.setups}
          value={shown?.id ?? ""}
          options={view.setups.map((setup) => ({ value: setup.id, label: setupName(setup) }))}
          onChange={pick}
        />
        {shown && (
          <p className={styles.quiet}>
            {shown.description} {costLine(view, shown)}.
            {shown.recommended && " This is what every workspace starts with."}
          </p>
        )}
        <div aria-live="polite">
          {isPending && (
            <div className={styles.pending}>
              <p>
                <b>
                  Not saved yet. Still {current ? setupName(current) : isOn(view) ? "on" : "off"}.
                </b>{" "}
                {startsSentence(view, picked)}
                {picked.active !== view.active && " Everyone's recall changes at once."}
              </p>
              <p className={styles.quiet}>{view.costBasis}</p>
              <p className={styles.actions}>
                <PrimaryButton disabled={isBusy} onClick={() => void confirm(picked)}>
                  {isBusy ? "Saving" : confirmLabel(view, picked)}
                </PrimaryButton>
                <SecondaryButton disabled={isBusy} onClick={() => pick("")}>
                  Cancel
                </SecondaryButton>
              </p>
              {error && (
                <p role="alert" className={styles.error}>
                  {error}
                </p>
              )}
            </div>
          )}
        </div>
      </div>
    </section>
  );
}
