import { Info } from "lucide-react";
import { Tooltip } from "radix-ui";
import { useId } from "react";
import { PlainButton } from "../controls/plain-button.tsx";
import { Spoken } from "../controls/spoken.tsx";
import styles from "./fidelity-mark.module.css";

/** A quiet mark that says, when asked, why a change shows less than the whole edit. */
export function FidelityMark({ note }: { note: string }) {
  const id = useId();
  return (
    <Tooltip.Provider delayDuration={0}>
      <Tooltip.Root>
        <Tooltip.Trigger asChild aria-describedby={id}>
          <PlainButton aria-label="About this change" className={styles.mark}>
            <Info size={13} />
          </PlainButton>
        </Tooltip.Trigger>
        <Spoken id={id}>{note}</Spoken>
        <Tooltip.Portal>
          <Tooltip.Content side="top" sideOffset={6} className={styles.tip}>
            {note}
          </Tooltip.Content>
        </Tooltip.Portal>
      </Tooltip.Root>
    </Tooltip.Provider>
  );
}
