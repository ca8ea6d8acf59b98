import type { PersonRow } from "@quillmere/schema/procedures/people.ts";

/** The workspace's members, and those it only knows from their work. */
export function splitRoster(people: readonly PersonRow[]) {
  return {
    members: people.filter(({ member }) => member !== false),
    others: people.filter(({ member }) => member === false),
  };
}

/** Why somebody on the list is no assignee. */
export function notInTeamNote({ member, sharedThroughGit }: PersonRow): string | undefined {
  if (member !== false) return undefined;
  return sharedThroughGit
    ? "Shared work through a repository's git. Not linked to a member of this workspace."
    : "Not a member of this workspace.";
}
