import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ObjectHostProvider } from "@quillmere/ui/object-pages/host.tsx";
import { ProjectsIndex } from "@quillmere/ui/projects/projects-index.tsx";
import { useListKeys, useScrollFocused } from "@quillmere/ui/screen/list-keys.ts";
import { PreviewDetail } from "@quillmere/ui/screen/reading-page.tsx";
import { ScreenData } from "@quillmere/ui/screen/screen-data.tsx";
import { ScreenHeader } from "@quillmere/ui/screen/screen-header.tsx";
import { useDesktopObjectHost } from "../../object-pages/object-host.ts";
import { useApi, useNavigate } from "../../shell/shell-context.ts";

const NONE: never[] = [];

/** Every project of the workspace. */
export default function ProjectsScreen() {
  const api = useApi();
  const navigate = useNavigate();
  const projects = useScreenData(
    () => api.query("projects.list", { includeArchived: true }),
    "projects:all",
  );
  const { data: principals = NONE } = useScreenData(
    () => api.query("principals.list"),
    "principals",
  );
  const host = useDesktopObjectHost(projects.reload);
  const active = projects.data?.filter(({ archived }) => !archived) ?? NONE;
  const { focusedId } = useListKeys(
    active.map(({ entityId }) => entityId),
    (id, how) => navigate({ kind: "project", id }, how),
  );
  useScrollFocused(focusedId);
  return (
    <>
      {!projects.data && (
        <ScreenHeader place="projects" title="Projects" detail={<PreviewDetail />} />
      )}
      <ScreenData from={projects} testId="projects" what="Could not load projects.">
        {(all) => (
          <ObjectHostProvider host={host}>
            <ProjectsIndex preview projects={all} principals={principals} focusedId={focusedId} />
          </ObjectHostProvider>
        )}
      </ScreenData>
    </>
  );
}
