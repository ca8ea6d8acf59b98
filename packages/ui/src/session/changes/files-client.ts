import { hasChanged } from "@quillmere/changes/file-summaries.ts";
import { harnessReportsEdits } from "@quillmere/changes/tool-names.ts";
import type { ChangesClient, ReportedFile } from "./changes-client.ts";
import { withUnknownTally } from "./file-tallies.ts";

/** Answers from files that the host holds already, where no backend can be asked. */
export function changesClientFromFiles(
  reported: readonly ReportedFile[],
  agent: string | null | undefined,
): ChangesClient {
  const files = reported.map(withUnknownTally);
  const sum = (field: "truncatedEdits" | "failedEdits" | "pendingEdits") =>
    files.reduce((total, file) => total + file[field], 0);
  return {
    changes: async () => ({
      agent,
      harnessReportsEdits: harnessReportsEdits(agent),
      files,
      totalFiles: files.filter(hasChanged).length,
      truncatedEdits: sum("truncatedEdits"),
      failedEdits: sum("failedEdits"),
      pendingEdits: sum("pendingEdits"),
      omittedFiles: 0,
      omittedEdits: 0,
      view: "turns",
    }),
    fileChanges: async ({ path }) => ({ file: files.find((file) => file.path === path) ?? null }),
    fileFromRepository: async () => ({ ok: false }),
  };
}
