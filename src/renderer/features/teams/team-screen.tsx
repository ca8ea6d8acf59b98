import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { TeamHeader } from "@quillmere/ui/teams/team-header.tsx";
import { ISSUES_REFRESH } from "../../issues/desktop-issues-list.tsx";
import { ObjectIssuesList } from "../../object-pages/object-issues-list.tsx";
import { ObjectPage } from "../../object-pages/object-page.tsx";
import { useApi, useRoute } from "../../shell/shell-context.ts";

const NO_ISSUES = {
  title: "No open work on this team",
  body: "Issues assigned to its members appear here. Create one with C.",
};
const NONE: never[] = [];

/** The page of the team that the route names. */
export default function TeamScreen() {
  const route = useRoute();
  return route.kind === "team" ? <TeamOf key={route.id} id={route.id} /> : null;
}

function TeamOf({ id }: { id: string }) {
  const api = useApi();
  const detail = useScreenData(
    () => api.query("teams.detail", { entityId: id }),
    `team:${id}`,
    ISSUES_REFRESH,
  );
  const { data: principals = NONE } = useScreenData(
    () => api.query("principals.list"),
    "principals",
  );
  return (
    <ObjectPage kind="team" from={detail}>
      {({ team, members, ...payload }) => (
        <>
          <TeamHeader team={team} members={members} principals={principals} />
          <ObjectIssuesList
            payload={payload}
            title="Open work"
            newIssueTeam={team.archived ? undefined : team.entityId}
            noIssues={NO_ISSUES}
            onChanged={detail.reload}
          />
        </>
      )}
    </ObjectPage>
  );
}
