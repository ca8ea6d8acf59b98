import { LoaderCircle } from "lucide-react";
import type { ReactNode } from "react";
import { Chip } from "../controls/chip.tsx";
import { type ChooserOptions, useChooser } from "../menus/use-chooser.tsx";
import styles from "./chip-menu.module.css";

export interface ChipMenuProps extends ChooserOptions {
  /** Stands before the value, with a colon. */
  prefix?: string;
  /** What the chip names as chosen. */
  value: string;
  icon?: ReactNode;
  /** "quiet": only a default is chosen. "fail": this choice cannot run. */
  tone?: "default" | "quiet" | "fail";
  disabled?: boolean;
  testId?: string;
}

/** A chip that names a choice and opens the list of the others. */
export function ChipMenu(props: ChipMenuProps) {
  const { prefix, value, icon, tone = "default", disabled, testId, ...options } = props;
  const { trigger, dropDown } = useChooser(options);
  return (
    <>
      <Chip
        {...trigger}
        chooses
        aria-label={`${options.label}: ${value}`}
        icon={options.loading ? <LoaderCircle size={14} className={styles.loading} /> : icon}
        tone={tone === "default" ? undefined : tone}
        disabled={disabled}
        testId={testId}
      >
        {prefix && <span className={styles.prefix}>{prefix}: </span>}
        {value}
      </Chip>
      {dropDown}
    </>
  );
}
