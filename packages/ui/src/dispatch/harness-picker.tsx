import { TextButton } from "../controls/button-link.tsx";
import { AgentGlyph } from "../marks/agent.tsx";
import { ChipMenu, type ChipMenuProps } from "./chip-menu.tsx";
import type { HarnessChoices } from "./harness-choices.ts";

export interface HarnessPickerProps extends Pick<ChipMenuProps, "tone" | "onSelect"> {
  choices: HarnessChoices;
  selected?: string;
  /** Opens a web address in the person's browser. */
  onOpenExternal?: (address: string) => void;
}

/** Which agent runs, with what is missing for the others. */
export function HarnessPicker(props: HarnessPickerProps) {
  const { choices, selected, onSelect, onOpenExternal, tone } = props;
  const harness = choices.options.find(({ id }) => id === selected);
  const canRun = !harness || harness.state === "ready";
  return (
    <ChipMenu
      label="Agent"
      value={harness?.name ?? "Pick an agent"}
      icon={harness && <AgentGlyph agent={harness.agent} />}
      tone={tone ?? (canRun ? "default" : "fail")}
      selected={selected}
      onSelect={onSelect}
      items={choices.options.map(({ id, name, agent, detail, state }) => ({
        key: id,
        label: name,
        detail,
        icon: <AgentGlyph agent={agent} muted={id !== selected} />,
        disabled: state === "not-installed" || state === "cannot-start",
      }))}
      footer={footerOf(choices, onOpenExternal)}
    />
  );
}

function footerOf(
  { options, unavailable }: HarnessChoices,
  onOpenExternal: HarnessPickerProps["onOpenExternal"],
) {
  const lines = [
    ...options.flatMap(({ id, name, state, installUrl }) =>
      state === "not-installed" && installUrl
        ? [
            <p key={id}>
              Install <TextButton onClick={() => onOpenExternal?.(installUrl)}>{name}</TextButton>,
              then sign in to it once.
            </p>,
          ]
        : [],
    ),
    ...unavailable.map(({ id, name, detail }) => (
      <p key={id}>
        {name}: {detail}.
      </p>
    )),
  ];
  return lines.length > 0 ? lines : undefined;
}
