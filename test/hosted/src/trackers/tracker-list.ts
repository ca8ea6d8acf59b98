import type { TrackerEntry } from "@quillmere/schema/procedures/integrations.ts";

/** The trackers that a workspace can connect, in the order of their cards: with a key, and by consent. */
export const TRACKERS = [
  {
    id: "linear",
    displayName: "Linear",
    summary: "Bring issues, projects and comments from Linear into this workspace.",
    credentialLabel: "Linear API key",
    scopeLabel: "Team (optional)",
    credentialHelpUrl: "https://linear.app/settings/account/security",
  },
  {
    id: "jira",
    displayName: "Jira",
    summary: "Bring issues from Jira into this workspace.",
    credentialLabel: "Jira API token",
    oauth: {
      available: true,
      unavailableReason: "",
      scopes: [{ scope: "read", purpose: "To bring issues and their changes here." }],
      writeScopes: [{ scope: "write", purpose: "To save there what is changed here." }],
    },
  },
] satisfies Omit<TrackerEntry, "connected">[];
