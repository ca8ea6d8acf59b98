import type { KnownWorkspace, WorkspacesFile } from "./workspaces-file.ts";

export interface WorkspaceSuggestion {
  workspace: KnownWorkspace;
  why: "github" | "usage" | "last-used" | "sign-in" | "first";
}

/** The workspace that a repository without one most likely belongs to. */
export function suggestWorkspace(
  workspaces: KnownWorkspace[],
  {
    remoteOwner,
    file,
    ownerOfRoot,
  }: {
    remoteOwner?: string;
    file: WorkspacesFile;
    /** Asked once for each repository whose workspace somebody chose. */
    ownerOfRoot?: (root: string) => string | undefined;
  },
): WorkspaceSuggestion | undefined {
  const [first] = workspaces;
  if (!first) return undefined;
  const named = (orgId: string | null | undefined) =>
    workspaces.find((workspace) => workspace.orgId === orgId);

  if (remoteOwner) {
    const owner = remoteOwner.toLowerCase();
    const claiming = workspaces.filter(({ githubOwners }) =>
      githubOwners.some((claimed) => claimed.toLowerCase() === owner),
    );
    if (claiming[0] && claiming.length === 1) return { workspace: claiming[0], why: "github" };
    const used = ownerOfRoot && named(mostUsed(file, owner, ownerOfRoot));
    if (used) return { workspace: used, why: "usage" };
  }
  const lastUsed = named(file.lastUsed);
  if (lastUsed) return { workspace: lastUsed, why: "last-used" };
  const signIn = workspaces.find((workspace) => workspace.signIn);
  return signIn ? { workspace: signIn, why: "sign-in" } : { workspace: first, why: "first" };
}

/** Where most repositories of an owner go; the one counted first among equals. */
function mostUsed(
  file: WorkspacesFile,
  owner: string,
  ownerOfRoot: (root: string) => string | undefined,
): string | undefined {
  const counts = new Map<string, number>();
  for (const [root, { orgId, how }] of Object.entries(file.repositories)) {
    if (how === "kept" || ownerOfRoot(root)?.toLowerCase() !== owner) continue;
    counts.set(orgId, (counts.get(orgId) ?? 0) + 1);
  }
  return [...counts].sort(([, first], [, second]) => second - first)[0]?.[0];
}
