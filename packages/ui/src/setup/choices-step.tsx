import { plural } from "@quillmere/schema/words.ts";
import { PrimaryButton } from "../controls/button.tsx";
import { computerWord } from "../format/computer-word.ts";
import { LocalModelKeyForm } from "../settings/local-model-key.tsx";
import { SettingsSwitch } from "../settings/settings-rows.tsx";
import { asksLocalWorkspace, earlierSessions, subscriptionOffer } from "./choices.ts";
import type { FirstRunAnswers, FirstRunInputs } from "./inputs.ts";
import { LocalWorkspaceSelect } from "./local-workspace-select.tsx";
import { usable } from "./repository-lines.ts";
import styles from "./setup-frame.module.css";
import {
  SetupChoiceRow,
  SetupFrame,
  SetupNote,
  SetupPart,
  SetupRow,
  SetupRows,
} from "./setup-frame.tsx";
import { SHARING_MEANS, ShareGuideLink } from "./sharing.tsx";

export interface ChoicesStepProps
  extends Pick<
    FirstRunInputs,
    | "backend"
    | "platform"
    | "signIn"
    | "harnesses"
    | "localKey"
    | "keyWrites"
    | "localWorkspaces"
    | "onOpenExternal"
  > {
  answers: FirstRunAnswers;
  onAnswer: (answer: Partial<FirstRunAnswers>) => void;
  onContinue: () => void;
}

/** The few things that saving needs an answer to. Each of them can wait. */
export function ChoicesStep(props: ChoicesStepProps) {
  const { backend, harnesses, answers, onContinue } = props;
  const isLocal = backend === "local";
  const sessions = earlierSessions(answers.picked, harnesses);
  return (
    <SetupFrame
      step="choices"
      title="A few choices"
      lead="You can change all of these in Settings."
      footer={
        <PrimaryButton size="setup" onClick={onContinue}>
          Turn on saving
        </PrimaryButton>
      }
    >
      {(!isLocal || sessions !== 0) && <SessionSwitches {...props} sessions={sessions} />}
      {isLocal && (
        <>
          <Memories {...props} />
          <Workspaces {...props} />
          <Sharing {...props} />
        </>
      )}
    </SetupFrame>
  );
}

function SessionSwitches(props: ChoicesStepProps & { sessions: number | undefined }) {
  const { backend, platform, signIn, sessions, answers, onAnswer } = props;
  const computer = computerWord(platform);
  const counted = sessions === undefined ? "Sessions" : plural(sessions, "session");
  const earlier = `${counted} from the last 30 days`;
  const where =
    backend === "local"
      ? `. They stay on this ${computer}.`
      : ` go to ${signIn.workspace ?? "your workspace"}. Secrets are removed on this ${computer} first.`;
  return (
    <SetupRows>
      {sessions !== 0 && (
        <SetupRow title="Bring in earlier sessions" line={`${earlier}${where}`}>
          <SettingsSwitch
            label="Bring in earlier sessions"
            on={answers.history}
            onChange={(history) => onAnswer({ history })}
          />
        </SetupRow>
      )}
      {backend === "hosted" && (
        <SetupRow
          title="Run agents here when I send them"
          line="Each repository and agent asks you once before its first run."
        >
          <SettingsSwitch
            label="Run agents here when I send them"
            on={answers.runHere}
            onChange={(runHere) => onAnswer({ runHere })}
          />
        </SetupRow>
      )}
    </SetupRows>
  );
}

function Memories(props: ChoicesStepProps) {
  const { platform, harnesses, localKey, keyWrites, answers, onAnswer } = props;
  const computer = computerWord(platform);
  const offer = subscriptionOffer(harnesses, localKey !== undefined);
  const plan = {
    memory: "plan",
    title: `Use my ${offer} plan`,
    line: `${offer} runs on this ${computer} as you, only when the ${computer} is idle, at most 12 times an hour.`,
  } as const;
  const rows = [
    ...(offer ? [plan] : []),
    {
      memory: "key",
      title: "Add a model key",
      line: "An Anthropic or OpenAI API key, billed by that provider.",
    },
    {
      memory: "later",
      title: "Not now",
      line: "Sessions are saved and searchable either way.",
    },
  ] as const;
  return (
    <SetupPart
      title="Memories"
      detail="Quillmere reads your saved sessions and writes down the decisions and facts worth keeping, so your agents start with them next time. Writing them takes an AI model."
    >
      <div role="radiogroup" aria-label="Memories">
        <SetupRows>
          {rows.map(({ memory, title, line }) => (
            <SetupChoiceRow
              key={memory}
              title={title}
              line={line}
              group="memories"
              checked={answers.memory === memory}
              onChange={() => onAnswer({ memory })}
            />
          ))}
        </SetupRows>
      </div>
      {answers.memory === "key" && (
        <div className={styles.form}>
          <LocalModelKeyForm status={localKey} platform={platform} {...keyWrites} />
        </div>
      )}
    </SetupPart>
  );
}

function Workspaces({ platform, localWorkspaces, answers, onAnswer }: ChoicesStepProps) {
  const repositories = usable(answers.picked);
  if (!asksLocalWorkspace(localWorkspaces) || repositories.length === 0) return null;
  const every = `Each repository saves to one workspace on this ${computerWord(platform)}: Personal, just you, or one of your Local teams.`;
  return (
    <SetupPart title="Workspace" detail={localWorkspaces.note ?? every}>
      <SetupRows>
        {repositories.map((repository) => (
          <SetupRow key={repository.path} title={repository.name}>
            <LocalWorkspaceSelect
              repository={repository}
              choices={localWorkspaces}
              chosen={answers.workspace[repository.path]}
              onChange={(workspace) =>
                onAnswer({ workspace: { ...answers.workspace, [repository.path]: workspace } })
              }
            />
          </SetupRow>
        ))}
      </SetupRows>
    </SetupPart>
  );
}

function Sharing({ answers, onAnswer, onOpenExternal }: ChoicesStepProps) {
  const repositories = usable(answers.picked).filter(({ remote }) => remote);
  if (repositories.length === 0) return null;
  return (
    <SetupPart title="Share with your team">
      <SetupRows>
        {repositories.map(({ path, name }) => (
          <SetupRow key={path} title={name}>
            <SettingsSwitch
              label={`Share ${name} with your team`}
              on={answers.share[path] ?? false}
              onChange={(on) => onAnswer({ share: { ...answers.share, [path]: on } })}
            />
          </SetupRow>
        ))}
      </SetupRows>
      <SetupNote>Sharing {SHARING_MEANS}</SetupNote>
      <SetupNote>
        <ShareGuideLink onOpenExternal={onOpenExternal} />
      </SetupNote>
    </SetupPart>
  );
}
