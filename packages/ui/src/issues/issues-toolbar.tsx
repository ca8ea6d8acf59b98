import type { Project } from "@quillmere/schema/procedures/projects.ts";
import { ListFilter, Search, SlidersHorizontal, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import { QuietButton, SecondaryButton } from "../controls/button.tsx";
import { Chip } from "../controls/chip.tsx";
import { IconButton } from "../controls/icon-button.tsx";
import { Segmented } from "../controls/segmented.tsx";
import { Select } from "../controls/select.tsx";
import { NoProjectSquare, ProjectSquare } from "../marks/project-square.tsx";
import { Popover } from "../menus/popover.tsx";
import { RUN_LABEL } from "../session-state/run-state.ts";
import { Picker } from "../sessions/picker.tsx";
import {
  GROUP_BY_LABEL,
  type IssueFilters,
  type IssueGrouping,
  type IssueViewState,
  keysOf,
  NO_PROJECT,
  ORDER_BY_LABEL,
} from "./issue-view-state.ts";
import { useIssuesHost } from "./issues-host.tsx";
import styles from "./issues-toolbar.module.css";

export type ChangeView = (changes: Partial<IssueViewState>) => void;

export interface ToolbarProps {
  state: IssueViewState;
  onChange: ChangeView;
  /** To choose from; left out where the list has one project's issues only. */
  projects?: readonly Project[];
  /** "List" and "Board" stand here too, not only in a menu. */
  showLayoutSwitch: boolean;
  isFilterOpen: boolean;
  onFilterOpen: (isOpen: boolean) => void;
  onSearch: () => void;
  onCreate: () => void;
}

/** At the right of the list's header. */
export function IssuesToolbar(props: ToolbarProps) {
  const { state, onChange, projects, isFilterOpen, onFilterOpen, onSearch, onCreate } = props;
  const [isDisplayOpen, setDisplayOpen] = useState(false);
  return (
    <>
      <IconButton label="Search this list" shortcut="/" onClick={onSearch}>
        <Search />
      </IconButton>
      <Popover
        label="Filter"
        align="end"
        width={380}
        open={isFilterOpen}
        onOpenChange={onFilterOpen}
        trigger={
          <QuietButton aria-label="Filter">
            <ListFilter size={14} />
            <span className={styles.word}>Filter</span>
          </QuietButton>
        }
      >
        <FilterMenu state={state} onChange={onChange} projects={projects} />
      </Popover>
      <Popover
        label="Display options"
        align="end"
        width={300}
        open={isDisplayOpen}
        onOpenChange={setDisplayOpen}
        trigger={
          <QuietButton aria-label="Display options">
            <SlidersHorizontal size={14} />
            <span className={styles.word}>Display</span>
          </QuietButton>
        }
      >
        <DisplayMenu
          state={state}
          onChange={onChange}
          groupings={projects ? GROUPINGS : IN_PROJECT}
          onGrouped={() => setDisplayOpen(false)}
        />
      </Popover>
      {props.showLayoutSwitch && <LayoutSwitch state={state} onChange={onChange} />}
      <SecondaryButton keys="c" onClick={onCreate}>
        New issue
      </SecondaryButton>
    </>
  );
}

interface MenuProps {
  state: IssueViewState;
  onChange: ChangeView;
}

const ASSIGNEES = [
  { value: "any", label: "Any" },
  { value: "human", label: "Human" },
  { value: "agent", label: "Agent" },
] as const;

const RUNS = [
  { value: "any", label: "Any" },
  ...(["running", "left-open", "failed", "done"] as const).map((value) => ({
    value,
    label: RUN_LABEL[value],
  })),
] as const;

function FilterMenu({ state, onChange, projects }: MenuProps & Pick<ToolbarProps, "projects">) {
  return (
    <div className={styles.menu}>
      <Line what="Assignee type">
        <Segmented
          label="Assignee type"
          value={state.assignee}
          options={ASSIGNEES}
          onChange={(assignee) => onChange({ assignee })}
        />
      </Line>
      {projects && (
        <Line what="Project">
          <Picker
            label="Project"
            all="Any"
            value={state.project}
            options={[
              ...projects
                .filter(({ archived }) => !archived)
                .map(({ entityId, name, hue }) => ({
                  value: entityId,
                  label: name,
                  icon: <ProjectSquare hue={hue} />,
                })),
              { value: NO_PROJECT, label: "No project", icon: <NoProjectSquare /> },
            ]}
            onChange={(project) => onChange({ project })}
          />
        </Line>
      )}
      <Line what="Agent run">
        <Segmented
          label="Agent run"
          value={state.run}
          options={RUNS}
          onChange={(run) => onChange({ run })}
        />
      </Line>
    </div>
  );
}

const LAYOUTS = [
  { value: "list", label: "List" },
  { value: "board", label: "Board" },
] as const;
const ORDERS = keysOf(ORDER_BY_LABEL).map((value) => ({ value, label: ORDER_BY_LABEL[value] }));
const groupingsOf = (groupings: readonly IssueGrouping[]) =>
  groupings.map((value) => ({ value, label: GROUP_BY_LABEL[value] }));
const GROUPINGS = groupingsOf(keysOf(GROUP_BY_LABEL));
const IN_PROJECT = groupingsOf(["status", "priority", "none"]);

interface DisplayMenuProps extends MenuProps {
  groupings: ReturnType<typeof groupingsOf>;
  /** A grouping was chosen. */
  onGrouped: () => void;
}

function DisplayMenu({ state, onChange, groupings, onGrouped }: DisplayMenuProps) {
  const mod = useIssuesHost().formatKey("mod");
  return (
    <div className={styles.menu}>
      <Line what="Layout">
        <LayoutSwitch state={state} onChange={onChange} />
      </Line>
      <Line what="Ordering">
        <Select
          label="Order by"
          value={state.order}
          options={ORDERS}
          onValueChange={(order) => onChange({ order })}
        />
      </Line>
      <Line what="Grouping">
        <Select
          label="Group by"
          value={state.group}
          options={groupings}
          onValueChange={(group) => {
            onChange({ group });
            onGrouped();
          }}
        />
      </Line>
      <p className={styles.hint}>
        J / K move · X select · ↵ open · {mod}-click background tab · M project · D dispatch · V
        board
      </p>
    </div>
  );
}

const LayoutSwitch = ({ state, onChange }: MenuProps) => (
  <Segmented
    label="Layout"
    value={state.layout}
    options={LAYOUTS}
    onChange={(layout) => onChange({ layout })}
  />
);

const Line = ({ what, children }: { what: string; children: ReactNode }) => (
  <div className={styles.line}>
    <span>{what}</span>
    {children}
  </div>
);

/** What narrows the list, each with a way to let go of it. */
export function FilterChips({
  state,
  onChange,
  projects,
}: MenuProps & { projects: readonly Project[] }) {
  const { assignee, run, project } = state;
  const named = projects.find(({ entityId }) => entityId === project)?.name;
  const chips: { name: string; value: string; clear: Partial<IssueFilters> }[] = [];
  if (assignee !== "any") {
    const value = assignee === "agent" ? "Agent" : "Human";
    chips.push({ name: "Assignee", value, clear: { assignee: "any" } });
  }
  if (run !== "any") {
    chips.push({ name: "Agent run", value: RUN_LABEL[run], clear: { run: "any" } });
  }
  if (project !== null) {
    const value = project === NO_PROJECT ? "No project" : (named ?? "Archived project");
    chips.push({ name: "Project", value, clear: { project: null } });
  }
  if (chips.length === 0) return null;
  return (
    <div className={styles.chips}>
      {chips.map(({ name, value, clear }) => (
        <Chip
          key={name}
          aria-label={`Clear ${name.toLowerCase()} filter`}
          onClick={() => onChange(clear)}
        >
          {name}: {value} <X size={12} />
        </Chip>
      ))}
    </div>
  );
}
