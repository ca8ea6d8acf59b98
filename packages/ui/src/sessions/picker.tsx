import type { ReactNode } from "react";
import { Chip } from "../controls/chip.tsx";
import { useChooser } from "../menus/use-chooser.tsx";
import styles from "./sessions-toolbar.module.css";

/** No choice has this key: agents and repositories are named by letters. */
const ALL = "\0";

interface PickerOption {
  value: string;
  label: string;
  icon?: ReactNode;
  title?: string;
}

export interface PickerProps {
  /** Names it for assistive technology. */
  label: string;
  /** Stands for no choice. */
  all: string;
  value: string | null;
  options: readonly PickerOption[];
  onChange: (value: string | null) => void;
}

/** One choice of several, or none, that reads like a filter. */
export function Picker({ label, all, value, options, onChange }: PickerProps) {
  const chosen = options.find((option) => option.value === value);
  const { trigger, dropDown } = useChooser({
    label,
    align: "right",
    width: 240,
    selected: chosen?.value ?? ALL,
    searchable: options.length > 8,
    items: [
      { key: ALL, label: all },
      ...options.map((option) => ({
        key: option.value,
        text: option.label,
        icon: option.icon,
        label: <span title={option.title}>{option.label}</span>,
      })),
    ],
    onSelect: (key) => onChange(key === ALL ? null : key),
  });
  const name = chosen?.label ?? all;
  return (
    <>
      <Chip
        {...trigger}
        chooses
        className={chosen && styles.chosen}
        aria-label={`${label}: ${name}`}
        title={chosen?.title}
      >
        {name}
      </Chip>
      {dropDown}
    </>
  );
}
