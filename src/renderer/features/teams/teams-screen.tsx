import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ObjectHostProvider } from "@quillmere/ui/object-pages/host.tsx";
import { useListKeys, useScrollFocused } from "@quillmere/ui/screen/list-keys.ts";
import { PreviewDetail } from "@quillmere/ui/screen/reading-page.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { TeamsIndex } from "@quillmere/ui/teams/teams-index.tsx";
import { useDesktopObjectHost } from "../../object-pages/object-host.ts";
import { useApi, useNavigate } from "../../shell/shell-context.ts";

const NONE: never[] = [];

/** The teams of the workspace. */
export default function TeamsScreen() {
  const api = useApi();
  const navigate = useNavigate();
  const teams = useScreenData(() => api.query("teams.list", {}), "teams");
  const { data: principals = NONE } = useScreenData(
    () => api.query("principals.list"),
    "principals",
  );
  const host = useDesktopObjectHost(teams.reload);
  const { focusedId } = useListKeys(
    (teams.data ?? NONE).map(({ entityId }) => entityId),
    (id, how) => navigate({ kind: "team", id }, how),
  );
  useScrollFocused(focusedId);
  return (
    <>
      {!teams.data && <ScreenHeader place="teams" title="Teams" detail={<PreviewDetail />} />}
      <ScreenData from={teams} testId="teams" what="Could not load teams.">
        {(all) => (
          <ObjectHostProvider host={host}>
            <TeamsIndex preview teams={all} principals={principals} focusedId={focusedId} />
          </ObjectHostProvider>
        )}
      </ScreenData>
    </>
  );
}
