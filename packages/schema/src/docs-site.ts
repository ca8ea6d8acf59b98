/** The documentation site. The one place that names its address. */
export const DOCS_URL = "https://docs.quillmere.example";

export const LOCAL_TEAMS_GUIDE_URL = `${DOCS_URL}/local-teams`;
export const LOCAL_TEAMS_JOIN_URL = `${LOCAL_TEAMS_GUIDE_URL}#join-a-team`;
export const WORKSPACE_SETUP_GUIDE_URL = `${DOCS_URL}/workspace-setup`;
export const INSTALL_DESKTOP_URL = `${DOCS_URL}/install-desktop`;
export const MODEL_KEYS_GUIDE_URL = `${DOCS_URL}/model-keys`;
export const TELEMETRY_DOCS = `${DOCS_URL}/telemetry`;

/** What a teammate's agent can ask this computer, and how to narrow or stop that. */
export const TEAMMATE_ASKS_GUIDE_URL = `${DOCS_URL}/shared-memory#when-a-teammates-agent-asks-yours`;

/** Accounts are by invitation: the page of the public site where one asks for it. */
export const EARLY_ACCESS_URL = "https://quillmere.example/early-access";
