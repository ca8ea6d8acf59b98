import type { ChangesClient } from "@quillmere/ui/session/changes/changes-client.ts";
import type { DesktopApi } from "../../lib/procedures.ts";

export function changesClient(api: DesktopApi): ChangesClient {
  return {
    changes: (session) => api.query("sessions.changes", session),
    fileChanges: async (file) => (await api.query("sessions.fileChanges", file)) ?? { file: null },
    fileFromRepository: (edit) => api.query("sessions.fileFromRepository", edit),
  };
}
