export const SETTINGS_SECTIONS = [
  "general",
  "this-mac",
  "account",
  "model-key",
  "overview",
  "people",
  "agents",
  "integrations",
  "usage",
] as const;

export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

export function isSettingsSection(value: unknown): value is SettingsSection {
  return SETTINGS_SECTIONS.some((section) => section === value);
}
