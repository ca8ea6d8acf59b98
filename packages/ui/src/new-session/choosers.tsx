import { StatusIcon } from "../controls/status-icon.tsx";
import { ChipMenu } from "../dispatch/chip-menu.tsx";
import type { DispatchErrorView } from "../dispatch/dispatch-error.ts";
import { HarnessPicker } from "../dispatch/harness-picker.tsx";
import { TargetPicker } from "../dispatch/target-picker.tsx";
import type { Platform } from "../keyboard/shortcuts.ts";
import { type NewSessionChoices, withHarness, withIssue } from "./choices.ts";
import styles from "./new-session.module.css";
import type { IssueChoice, NewSessionFacts, NewSessionView } from "./new-session-view.ts";
import { effortChipValue } from "./new-session-words.ts";

/** No repository, issue or model is called that. */
const NONE = "__none__";
const DEFAULT = "__default__";
/** A longer list of models has a search. */
const SHORT_LIST = 12;

export interface ChoosersProps {
  facts: NewSessionFacts;
  choices: NewSessionChoices;
  view: NewSessionView;
  /** The chooser that a refusal is about. */
  refused?: DispatchErrorView["field"];
  listsLoading: boolean;
  keyboard: Platform;
  onEdit: (choices: NewSessionChoices) => void;
  onOpenExternal?: (address: string) => void;
}

export function PlaceChoosers(props: ChoosersProps) {
  const { facts, choices, view, refused, keyboard, onEdit, onOpenExternal } = props;
  const hasNoCloud = facts.mode === "hosted" && !facts.cloud;
  return (
    <>
      <TargetPicker
        options={view.targets}
        selected={view.target?.key}
        platform={keyboard}
        tone={refused === "target" ? "fail" : undefined}
        footer={hasNoCloud ? "Cloud runs are not turned on for this workspace." : undefined}
        onSelect={(targetKey) => onEdit({ ...choices, targetKey })}
      />
      <RepositoryChooser {...props} />
      <HarnessPicker
        choices={view.harnesses}
        selected={view.harness?.id}
        tone={refused === "harness" ? "fail" : undefined}
        onSelect={(harness) => onEdit(withHarness(choices, harness))}
        onOpenExternal={onOpenExternal}
      />
      <ModelChoosers {...props} />
    </>
  );
}

function RepositoryChooser(props: ChoosersProps) {
  const { facts, choices, view, refused, listsLoading, onEdit } = props;
  const { target, repository, repositoryName, noRepository, repositories } = view;
  const isCloud = target?.kind === "cloud";
  const wantsOne = target?.kind === "runtime" || (view.issue !== undefined && !noRepository);
  const cannotRun = refused === "repository" || repository?.available === false;
  const isNone = isCloud && !repository && (noRepository || !view.issue);
  return (
    <ChipMenu
      label="Repository"
      searchable
      searchPlaceholder="Search repositories"
      value={
        repository?.fullName ?? repositoryName ?? (wantsOne ? "Pick a repository" : "No repository")
      }
      tone={cannotRun ? "fail" : repository ? "default" : "quiet"}
      selected={repository?.fullName ?? (isNone ? NONE : undefined)}
      loading={listsLoading ? "Loading repositories" : undefined}
      empty={emptyWords(facts, view)}
      items={[
        ...(isCloud
          ? [
              {
                key: NONE,
                label: "No repository",
                detail: "The agent starts in an empty folder",
                text: "none",
              },
            ]
          : []),
        ...repositories.map(({ fullName, detail }) => ({ key: fullName, label: fullName, detail })),
      ]}
      onSelect={(key) =>
        onEdit({ ...choices, repository: key === NONE ? "none" : { fullName: key } })
      }
    />
  );
}

function emptyWords({ mode }: NewSessionFacts, { target }: NewSessionView): string {
  if (mode === "local") return "No repositories yet. Add one in Settings, This machine.";
  return target?.kind === "runtime" ? `${target.name} has no checkouts yet` : "No repositories yet";
}

function ModelChoosers({ choices, view, onEdit }: ChoosersProps) {
  const { models, model, efforts, harness } = view;
  const level = efforts.find(({ value }) => value === choices.effort);
  const standard = efforts.find(({ value }) => value === model?.defaultEffort);
  return (
    <>
      {models.length > 0 && (
        <ChipMenu
          label="Model"
          value={model?.label ?? "Default model"}
          tone={model ? "default" : "quiet"}
          searchable={models.length > SHORT_LIST}
          searchPlaceholder="Search models"
          selected={model?.id ?? DEFAULT}
          items={[
            {
              key: DEFAULT,
              label: "Default model",
              detail: `${harness?.name}'s own default`,
              text: "default",
            },
            ...models.map(({ id, label }) => ({ key: id, label, text: `${label} ${id}` })),
          ]}
          onSelect={(key) =>
            onEdit({ ...choices, model: key === DEFAULT ? undefined : key, effort: undefined })
          }
        />
      )}
      {efforts.length > 0 && (
        <ChipMenu
          label="Effort"
          prefix="Effort"
          value={effortChipValue(efforts, choices.effort, model?.defaultEffort)}
          tone={choices.effort ? "default" : "quiet"}
          selected={(level ?? standard)?.value}
          items={efforts.map(({ value, label }) => ({
            key: value,
            label,
            detail: value === standard?.value ? "Default" : undefined,
          }))}
          onSelect={(key) =>
            onEdit({ ...choices, effort: key === standard?.value ? undefined : key })
          }
        />
      )}
    </>
  );
}

export function IssueChooser(props: ChoosersProps) {
  const { facts, choices, view, refused, listsLoading, onEdit } = props;
  const { issue } = view;
  return (
    <ChipMenu
      label="Issue"
      searchable
      searchPlaceholder="Search issues"
      width={420}
      value={issue ? wordsOf(issue) : "No issue"}
      icon={issue?.statusCategory && <StatusIcon category={issue.statusCategory} />}
      tone={refused === "issue" ? "fail" : issue ? "default" : "quiet"}
      selected={issue?.entityId ?? NONE}
      loading={listsLoading ? "Loading issues" : undefined}
      items={[
        { key: NONE, label: "No issue", text: "none" },
        ...facts.issues.map((row) => ({
          key: row.entityId,
          text: wordsOf(row),
          icon: row.statusCategory && <StatusIcon category={row.statusCategory} />,
          label: (
            <>
              <span className={styles.ref}>{row.ref}</span> {row.title}
            </>
          ),
        })),
      ]}
      onSelect={(key) =>
        onEdit(
          withIssue(
            choices,
            facts.issues.find(({ entityId }) => entityId === key),
          ),
        )
      }
    />
  );
}

const wordsOf = ({ ref, title }: IssueChoice) => `${ref} ${title}`;
