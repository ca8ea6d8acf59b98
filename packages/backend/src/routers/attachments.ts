import { readFile, storeFile } from "../sessions/stored-files.ts";
import type { Router } from "./router.ts";

export const attachmentsRouter: Router = {
  reader: {
    "attachments.read": (context, { sessionId, sha256 }) => readFile(context, sessionId, sha256),
  },
  writer: {
    "attachments.upload": (context, file) => storeFile(context, file),
  },
};
