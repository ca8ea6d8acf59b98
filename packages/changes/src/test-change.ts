import type { FileChange } from "@quillmere/schema/file-changes.ts";

/** An edit for tests, which say only what matters to them. */
export const change = (fields: Partial<FileChange> = {}): FileChange => ({
  path: "a.ts",
  kind: "modified",
  fidelity: "full",
  toolUseId: "t",
  toolName: "Edit",
  ...fields,
});
