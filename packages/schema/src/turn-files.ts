import { z } from "zod";
import { FilesChangedPayload } from "./events/capture.ts";
import { WorktreeFileChange } from "./file-changes.ts";

/** A file whose contents the backend left out of the list. */
const ListedFile = WorktreeFileChange.and(z.object({ elided: z.boolean().optional() }));

/** What git saw change, as a thread gets it. */
export const TurnFilesRecord = FilesChangedPayload.pick({
  startedAt: true,
  endedAt: true,
  span: true,
  commit: true,
  omittedFiles: true,
})
  .partial()
  .extend({ root: z.string().optional(), files: z.array(ListedFile) });
export type TurnFilesRecord = z.infer<typeof TurnFilesRecord>;
