import type { IssueDetail, IssuesPayload } from "@quillmere/schema/procedures/issues.ts";
import { isShutOut } from "@quillmere/ui/errors/failure.ts";
import type { IssuePlaces } from "@quillmere/ui/issues/property-choices.tsx";
import { useScreenData } from "@quillmere/ui/live/use-screen-data.tsx";
import { useMemo } from "react";
import { useApi } from "../../shell/shell-context.ts";

export interface IssueScreenData {
  detail: IssueDetail;
  /** All issues, among which this one has its place. */
  payload: IssuesPayload;
  places: IssuePlaces;
}

const REFRESH = { pace: 30_000 };
const ALL = { includeArchived: true };
const NONE: never[] = [];

/**
 * One issue with all that its page needs. Without projects or teams the page still opens. What is
 * `known` of it shows until it is read.
 */
export function useIssueScreenData(entityId: string, known?: IssueDetail) {
  const api = useApi();
  const detail = useScreenData(
    () => api.query("issues.detail", { entityId }),
    `issue:${entityId}`,
    REFRESH,
  );
  const issues = useScreenData(() => api.query("issues.list", {}), "issues");
  const people = useScreenData(() => api.query("principals.list"), "principals");
  const { data: projects = NONE } = useScreenData(
    () => api.query("projects.list", ALL),
    "projects:all",
  );
  const { data: teams = NONE } = useScreenData(() => api.query("teams.list", ALL), "teams:all");

  const shown = detail.data ?? (isShutOut(detail.reading.error) ? undefined : known);
  const data = useMemo((): IssueScreenData | undefined => {
    if (!shown || !issues.data || !people.data) return undefined;
    const places = { people: people.data, projects, teams };
    return { detail: shown, payload: issues.data, places };
  }, [shown, issues.data, people.data, projects, teams]);

  const reads = [detail, issues, people];
  return {
    data,
    failure: data ? undefined : reads.find(({ failure }) => failure)?.failure,
    slow: reads.some(({ slow }) => slow),
    reload: async () => {
      await Promise.all(reads.map(({ reload }) => reload()));
    },
  };
}
