const NAMES = new Map([
  ["claude-code", "Claude Code"],
  ["codex", "Codex"],
  ["gemini", "Gemini CLI"],
  ["cursor", "Cursor"],
  ["opencode", "OpenCode"],
  ["quillmere", "Quillmere"],
]);

/** What people call a harness. */
export function harnessName(id: string): string {
  return NAMES.get(id) ?? id;
}
