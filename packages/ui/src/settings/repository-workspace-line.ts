import type {
  RepositoryWorkspaceRow,
  WorkspaceOption,
} from "@quillmere/schema/bridge/repositories.ts";

/** Where a repository's sessions go, and what the workspace picked for it would change. */
export function repositoryWorkspaceLine(
  { backend, current, suggested, why }: RepositoryWorkspaceRow,
  picked: string,
  workspaces: readonly WorkspaceOption[],
): string {
  const nameOf = (orgId: string | null) => workspaces.find((one) => one.orgId === orgId)?.name;
  if (backend === "local") {
    const name = nameOf(picked) ?? current?.name;
    const later = name ? ` If it moves to hosted, it syncs to ${name}.` : "";
    return `On Quillmere Local: its sessions stay on this computer.${later}`;
  }
  if (!current) {
    const suggestion = why ? ` Suggested: ${nameOf(suggested) ?? "a workspace"}. ${why}` : "";
    return `No workspace yet, so its sessions wait on this computer.${suggestion}`;
  }
  if (current.orgId === picked) return `Syncs to ${current.name}.`;
  return `Switching sends new sessions to ${nameOf(picked) ?? "the new workspace"}. Sessions already started stay in ${current.name}.`;
}
