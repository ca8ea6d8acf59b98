import type { ReactNode } from "react";
import { formatShortcut, type Platform } from "../keyboard/shortcuts.ts";
import { PlaceIcon } from "../marks/place-icon.tsx";
import { RunDot, type Tone } from "../marks/run-dot.tsx";
import { ChipMenu, type ChipMenuProps } from "./chip-menu.tsx";
import styles from "./pickers.module.css";
import type { TargetOption } from "./targets.ts";

/** So many places have a key of their own. */
export const TARGET_KEYS = 9;

const DOT: Record<TargetOption["state"], Tone | undefined> = {
  ready: "done",
  paused: "wait",
  offline: undefined,
};

export interface TargetPickerProps extends Pick<ChipMenuProps, "tone" | "onSelect"> {
  options: readonly TargetOption[];
  selected?: string;
  footer?: ReactNode;
  /** Whose keys stand beside the places; none where no key picks them. */
  platform?: Platform;
}

/** Where a run goes. Every place can be chosen; one that does not take runs now says so. */
export function TargetPicker(props: TargetPickerProps) {
  const { options, selected, platform, tone, onSelect, footer } = props;
  const target = options.find(({ key }) => key === selected);
  return (
    <ChipMenu
      label="Runs on"
      value={target ? nameOf(target) : "Pick where this runs"}
      icon={target && <PlaceGlyph target={target} />}
      selected={selected}
      tone={tone}
      onSelect={onSelect}
      footer={footer}
      items={options.map((option, place) => ({
        key: option.key,
        text: option.name,
        icon: <PlaceGlyph target={option} />,
        label: (
          <span className={styles.place}>
            <span>{option.name}</span>
            {platform && place < TARGET_KEYS && (
              <kbd>{formatShortcut(`alt+mod+${place + 1}`, platform)}</kbd>
            )}
          </span>
        ),
        detail: (
          <span className={styles.state}>
            <RunDot tone={DOT[option.state]} />
            {option.detail}
          </span>
        ),
      }))}
    />
  );
}

const nameOf = ({ name, state, detail }: TargetOption) =>
  state === "ready" ? name : `${name}, ${detail}`;

const PlaceGlyph = ({ target }: { target: TargetOption }) => (
  <PlaceIcon kind={target.kind === "cloud" ? "cloud" : "machine"} />
);
