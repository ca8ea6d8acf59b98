import type { GitHubStatus } from "@quillmere/schema/procedures/github.ts";

/** A workspace that has not connected GitHub. */
export const NOT_CONNECTED: GitHubStatus = {
  available: true,
  unavailableReason: "",
  contents: "read",
  sandboxEgress: null,
  installations: [],
  repositories: [],
};
