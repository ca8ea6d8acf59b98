import type { WorkspaceProfile } from "@quillmere/schema/procedures/workspace.ts";
import type { ReadContext } from "../read-context.ts";
import { settingOf } from "../read-models/settings.ts";

/** What the workspace is called. Nobody chose the name that a hosted one is born with. */
export function workspaceProfile({ sql, workspace }: ReadContext): WorkspaceProfile {
  const imageUrl = settingOf<string | null>(sql, "image")?.value ?? null;
  const renamed = settingOf<string>(sql, "name")?.value;
  const seeded = workspace.name ?? settingOf<string>(sql, "seeded-name")?.value ?? null;
  const isTeam = workspace.side === "local" && workspace.name !== null;
  return {
    name: isTeam ? workspace.name : (renamed ?? seeded),
    imageUrl: imageUrl?.startsWith("https://") ? imageUrl : null,
    chosen: isTeam || renamed !== undefined,
  };
}
