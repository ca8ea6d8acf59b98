import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { ProjectHeader } from "@quillmere/ui/projects/project-header.tsx";
import { ISSUES_REFRESH } from "../../issues/desktop-issues-list.tsx";
import { ObjectIssuesList } from "../../object-pages/object-issues-list.tsx";
import { ObjectPage } from "../../object-pages/object-page.tsx";
import { useApi, useRoute } from "../../shell/shell-context.ts";

const NO_ISSUES = {
  title: "No issues in this project yet",
  body: "Create one with C, or move an issue here with M.",
};
const NONE: never[] = [];

/** The page of the project that the route names. */
export default function ProjectScreen() {
  const route = useRoute();
  return route.kind === "project" ? <ProjectOf key={route.id} id={route.id} /> : null;
}

function ProjectOf({ id }: { id: string }) {
  const api = useApi();
  const read = () => api.query("projects.detail", { entityId: id });
  const detail = useScreenData(read, `project:${id}`, ISSUES_REFRESH);
  const { data: principals = NONE } = useScreenData(
    () => api.query("principals.list"),
    "principals",
  );
  return (
    <ObjectPage kind="project" from={detail}>
      {({ project, ...payload }) => (
        <>
          <ProjectHeader
            project={project}
            readProject={() => read().then((latest) => latest.project)}
            principals={principals}
          />
          <ObjectIssuesList
            payload={payload}
            scope={project.archived ? undefined : { projectEntityId: project.entityId }}
            noIssues={NO_ISSUES}
            onChanged={detail.reload}
          />
        </>
      )}
    </ObjectPage>
  );
}
