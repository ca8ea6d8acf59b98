import type { Project } from "@quillmere/schema/procedures/projects.ts";
import { Search } from "lucide-react";
import { memo, type ReactNode, type Ref } from "react";
import { TextField } from "../controls/field.tsx";
import { Segmented, type SegmentedOption } from "../controls/segmented.tsx";
import { ScreenHeader } from "../screen/screen-header.tsx";
import type { IssueView, IssueViewState } from "./issue-view-state.ts";
import styles from "./issues-header.module.css";
import { type ChangeView, FilterChips, IssuesToolbar } from "./issues-toolbar.tsx";

export interface IssuesHeaderProps {
  title?: string;
  isPart?: boolean;
  /** Stands after the title. */
  bar?: ReactNode;
  state: IssueViewState;
  onChange: ChangeView;
  views: readonly SegmentedOption<IssueView>[];
  onView: (view: IssueView) => void;
  projects: readonly Project[];
  /** All issues are of one project: nobody chooses among several. */
  isScoped: boolean;
  showLayoutSwitch: boolean;
  isFilterOpen: boolean;
  onFilterOpen: (isOpen: boolean) => void;
  isSearching: boolean;
  searchField: Ref<HTMLInputElement>;
  onSearch: () => void;
  onCreate: () => void;
}

/** How the list is looked at. It is not drawn again while the keys walk through the rows. */
export const IssuesHeader = memo(function IssuesHeader(props: IssuesHeaderProps) {
  const {
    title = "Issues",
    isPart,
    bar,
    state,
    onChange,
    views,
    onView,
    projects,
    isScoped,
  } = props;
  const { isSearching, searchField } = props;
  const { isFilterOpen, onFilterOpen, onSearch, onCreate } = props;
  return (
    <>
      <ScreenHeader
        title={title}
        isPart={isPart}
        detail={
          <>
            {bar}
            <Segmented
              className={styles.views}
              label="View"
              value={state.show}
              options={views}
              onChange={onView}
            />
          </>
        }
      >
        <IssuesToolbar
          state={state}
          onChange={onChange}
          isFilterOpen={isFilterOpen}
          onFilterOpen={onFilterOpen}
          onSearch={onSearch}
          onCreate={onCreate}
          projects={isScoped ? undefined : projects}
          showLayoutSwitch={props.showLayoutSwitch}
        />
      </ScreenHeader>
      {isSearching && (
        <TextField
          autoFocus
          ref={searchField}
          className={styles.search}
          icon={<Search />}
          label="Filter issues"
          placeholder="Filter by ref, title, label, assignee…"
          value={state.q}
          onValueChange={(q) => onChange({ q })}
        />
      )}
      <FilterChips state={state} onChange={onChange} projects={projects} />
    </>
  );
});
