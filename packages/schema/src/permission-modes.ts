import { z } from "zod";
import { type HarnessTable, rowOfHarness } from "./harnesses.ts";

/** What a run that asked for "auto" continues in where "auto" is not available. */
export const AUTO_FALLBACK_MODE = "acceptEdits";

/** The choosers' name for no mode chosen: the machine's mode for the repository decides. */
export const REPOSITORY_DEFAULT_MODE_LABEL = "Repository default";

/** A mode name becomes an argument of the harness's command line. */
export const PermissionModeName = z
  .string()
  .regex(/^[A-Za-z][A-Za-z0-9_-]{0,39}$/, "a permission mode is one word");
export type PermissionModeName = z.infer<typeof PermissionModeName>;

interface PermissionMode {
  mode: string;
  label: string;
  /** What an agent does in it, as the end of a sentence. */
  meaning: string;
}

interface HarnessModes {
  modes: readonly PermissionMode[];
  defaultMode: string;
  /** The one mode that removes the harness's own guard. */
  skipMode: string;
}

const CLAUDE_CODE_MODES: HarnessModes = {
  modes: [
    {
      mode: "auto",
      label: "Auto",
      meaning: "works on its own, and a safety check stops risky actions",
    },
    {
      mode: "acceptEdits",
      label: "Accept edits",
      meaning: "edits files on its own, asks before commands",
    },
    { mode: "default", label: "Ask first", meaning: "asks you before edits and commands" },
    { mode: "plan", label: "Plan only", meaning: "plans only, changes nothing" },
    {
      mode: "bypassPermissions",
      label: "Skip permissions",
      meaning: "skips every permission check",
    },
  ],
  defaultMode: "auto",
  skipMode: "bypassPermissions",
};

/** The permission modes of each harness, in the order of the choosers. */
export const PERMISSION_MODES: HarnessTable<HarnessModes> = {
  "claude-code": CLAUDE_CODE_MODES,
  quillmere: CLAUDE_CODE_MODES,
  codex: {
    modes: [
      {
        mode: "workspace-write",
        label: "Workspace write",
        meaning: "edits inside its worktree only, in Codex's sandbox",
      },
      { mode: "read-only", label: "Read only", meaning: "reads only, in Codex's sandbox" },
      {
        mode: "danger-full-access",
        label: "Full access",
        meaning: "runs without Codex's sandbox",
      },
    ],
    defaultMode: "workspace-write",
    skipMode: "danger-full-access",
  },
  opencode: {
    modes: [
      { mode: "ask", label: "Ask first", meaning: "asks you before edits and commands" },
      { mode: "allow", label: "Allow everything", meaning: "allows everything" },
    ],
    defaultMode: "ask",
    skipMode: "allow",
  },
  gemini: {
    modes: [
      {
        mode: "auto_edit",
        label: "Auto edit",
        meaning: "edits files on its own, declines what it would ask about",
      },
      { mode: "plan", label: "Plan only", meaning: "plans only, changes nothing" },
      {
        mode: "yolo",
        label: "Run everything",
        meaning: "runs everything, commands included",
      },
    ],
    defaultMode: "auto_edit",
    skipMode: "yolo",
  },
  cursor: {
    modes: [
      {
        mode: "default",
        label: "Default",
        meaning: "edits files and runs the commands Cursor allows, declines the rest",
      },
      { mode: "plan", label: "Plan only", meaning: "plans only, changes nothing" },
      { mode: "force", label: "Run everything", meaning: "runs every command" },
    ],
    defaultMode: "default",
    skipMode: "force",
  },
};

export interface PermissionModeChoice {
  mode: string;
  label: string;
  line: string;
  skip: boolean;
}

export function harnessHasMode(harness: string, mode: string): boolean {
  return modeOf(harness, mode) !== undefined;
}

export function isSkipMode(harness: string, mode: string): boolean {
  return modesOf(harness)?.skipMode === mode;
}

export function permissionModeLabel(harness: string, mode: string): string {
  return modeOf(harness, mode)?.label ?? mode;
}

export function permissionModeLine(harness: string, mode: string): string {
  const meaning = modeOf(harness, mode)?.meaning;
  return meaning ? `${meaning.charAt(0).toUpperCase()}${meaning.slice(1)}` : `Mode: ${mode}`;
}

export function permissionModeChoices(harness: string): PermissionModeChoice[] {
  const modes = modesOf(harness)?.modes ?? [];
  return modes.map(({ mode, label }) => ({
    mode,
    label,
    line: permissionModeLine(harness, mode),
    skip: isSkipMode(harness, mode),
  }));
}

export function repositoryDefaultModeLine(harness: string): string {
  const line = "The mode set for this repository.";
  const table = modesOf(harness);
  if (!table) return line;
  return `${line} New ones start in ${permissionModeLabel(harness, table.defaultMode)}.`;
}

/** What a card that cannot be changed shows. */
export function permissionModeValue(harness: string, mode: string | null | undefined): string {
  return mode ? permissionModeLabel(harness, mode) : REPOSITORY_DEFAULT_MODE_LABEL;
}

/** What skipping the checks means, wherever a person is about to allow it. */
export function skipModeRisk(harness: string, mode: string): string {
  const label = permissionModeLabel(harness, mode);
  return `${label} removes the agent's own safety checks: it can run any command with your access, and nothing stops it.`;
}

/** The warning in front of a skip mode in a chooser. */
export function skipModeWarning(harness: string, mode: string): string {
  return `${skipModeRisk(harness, mode)} Your machine asks you to confirm before this run starts.`;
}

/** What a run says that does not run in the mode it asked for. `reason`: the harness's own words. */
export function runModeFallbackLine(
  harness: string,
  requested: string,
  mode: string,
  reason?: string | null,
): string {
  const asked = permissionModeLabel(harness, requested);
  const used = permissionModeLabel(harness, mode);
  const given = withoutClosingStops(reason ?? "");
  const why = given ? ` (${given})` : "";
  const meaning = modeOf(harness, mode)?.meaning ?? mode;
  return `${asked} is not available here${why}. This run uses ${used}: ${meaning}.`;
}

/** An agent that we don't know has none to choose. */
export function modesOf(harness: string): HarnessModes | undefined {
  return rowOfHarness(PERMISSION_MODES, harness);
}

function modeOf(harness: string, mode: string): PermissionMode | undefined {
  return modesOf(harness)?.modes.find((known) => known.mode === mode);
}

function withoutClosingStops(sentence: string): string {
  let end = sentence.length;
  while (end > 0 && /[.\s]/.test(sentence.charAt(end - 1))) end -= 1;
  return sentence.slice(0, end);
}
