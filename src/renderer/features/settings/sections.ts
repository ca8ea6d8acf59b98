import type { SettingsSection } from "@quillmere/schema/settings-sections.ts";
import type { ShellState } from "../../../shared/shell-state.ts";

interface Section {
  key: SettingsSection;
  label: string;
  /** Local has no such thing. */
  isHostedOnly?: true;
  /** It reads from the workspace. */
  needsBackend?: true;
}

const SECTIONS: readonly Section[] = [
  { key: "general", label: "General" },
  { key: "this-mac", label: "This machine" },
  { key: "account", label: "Account" },
  { key: "model-key", label: "Model key", needsBackend: true },
  { key: "overview", label: "Workspace", isHostedOnly: true, needsBackend: true },
  { key: "people", label: "People", isHostedOnly: true, needsBackend: true },
  { key: "agents", label: "Agents", isHostedOnly: true, needsBackend: true },
  { key: "integrations", label: "Integrations", isHostedOnly: true, needsBackend: true },
  { key: "usage", label: "Usage", isHostedOnly: true, needsBackend: true },
];

/** The sections that can be opened now. */
export const settingsNav = ({ backend, ready }: Pick<ShellState, "backend" | "ready">) =>
  SECTIONS.filter(
    ({ isHostedOnly, needsBackend }) =>
      !(isHostedOnly && backend === "local") && !(needsBackend && !ready),
  );

/** The section that was asked for, or the first one while it cannot be opened. */
export const sectionFor = (
  asked: SettingsSection | undefined,
  nav: readonly Pick<Section, "key">[],
): SettingsSection => (nav.find(({ key }) => key === asked) ?? nav[0])?.key ?? "general";
