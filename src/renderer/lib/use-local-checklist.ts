import type { Route } from "@quillmere/schema/places.ts";
import { outcomeOf } from "@quillmere/ui/errors/outcome.ts";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import type { LocalChecklistProps } from "@quillmere/ui/teams/local-checklist.tsx";
import { useEffect, useRef, useState } from "react";
import { useBridge, useRouteNow, useShell } from "../shell/shell-context.ts";
import { perTeamMode, teamOfComputer } from "../workspace/local-workspaces.ts";
import { goOnAt } from "./go-on.ts";

type Answered = NonNullable<LocalChecklistProps["answered"]>;

let firstAnswer: Answered | undefined;

/**
 * The first choice on this computer gives the window another workspace, where the person goes on with
 * what they do by then. What came of the choice is told in the list.
 */
export function goOnAfterFirstChoice(route: Route, answered: Answered): void {
  firstAnswer = answered;
  goOnAt({ route });
}

/** The repositories of this computer with their Local workspaces, read again after each tick. */
export function useLocalChecklist(): Pick<
  LocalChecklistProps,
  "view" | "isOnePlace" | "sharedWith" | "answered" | "onTick"
> {
  const { local } = useBridge();
  const state = useShell();
  const routeNow = useRouteNow();
  const read = useScreenData(() => local.repositoryLocalWorkspaces(), "local-checklist");
  const { reload } = read;
  const teams = state.localTeams.map(({ orgId, name }) => `${orgId} ${name}`).join();
  const readFor = useRef(teams);
  useEffect(() => {
    if (readFor.current === teams) return;
    readFor.current = teams;
    void reload();
  }, [teams, reload]);
  const [answered] = useState(() => firstAnswer);
  useEffect(
    () => () => {
      firstAnswer = undefined;
    },
    [],
  );
  const isOnePlace = !perTeamMode(state);
  return {
    view: read.failure ? null : read.data,
    isOnePlace,
    sharedWith: teamOfComputer(state)?.name.trim() || undefined,
    answered,
    async onTick(path, workspace, member) {
      const answer = await outcomeOf(
        () => local.setRepositoryLocalMembership(path, workspace, member),
        "That did not work. Try again.",
      );
      if (isOnePlace && answer.ok) goOnAfterFirstChoice(routeNow(), { path, answer });
      await reload();
      return answer;
    },
  };
}
