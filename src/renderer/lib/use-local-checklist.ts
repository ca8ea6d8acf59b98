import { outcomeOf } from "@quillmere/ui/errors/outcome.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { LocalChecklistProps } from "@quillmere/ui/more/local-checklist.tsx";
import { useBridge, useShell } from "../shell/shell-context.ts";
import { perTeamMode, teamOfComputer } from "../workspace/local-workspaces.ts";

/** The repositories of this computer with their Local workspaces, read again after each tick. */
export function useLocalChecklist(): Pick<
  LocalChecklistProps,
  "view" | "isOnePlace" | "sharedWith" | "onTick"
> {
  const { local } = useBridge();
  const state = useShell();
  const read = useScreenData(() => local.repositoryLocalWorkspaces(), "local-checklist");
  return {
    view: read.failure ? null : read.data,
    isOnePlace: !perTeamMode(state),
    sharedWith: teamOfComputer(state)?.name.trim() || undefined,
    async onTick(path, workspace, member) {
      const result = await outcomeOf(
        () => local.setRepositoryLocalMembership(path, workspace, member),
        "That did not work. Try again.",
      );
      await read.reload();
      return result;
    },
  };
}
