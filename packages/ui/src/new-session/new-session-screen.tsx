import type { DispatchDraft } from "@quillmere/schema/procedures/sessions.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import {
  Composer,
  type ComposerHandle,
  type ComposerProps,
  type ComposerSendInput,
} from "../composer/composer.tsx";
import { CopyButton } from "../controls/copy-button.tsx";
import {
  type DispatchErrorView,
  type DispatchRefusal,
  dispatchErrorView,
} from "../dispatch/dispatch-error.ts";
import { TARGET_KEYS } from "../dispatch/target-picker.tsx";
import { useModeChoice } from "../dispatch/use-mode-choice.tsx";
import { formatShortcut, matchesShortcut, type Platform } from "../keyboard/shortcuts.ts";
import { useScreenData } from "../live/use-screen-data.tsx";
import { useIsShown } from "../screen/use-is-shown.ts";
import {
  type NewSessionChoices,
  type NewSessionInitial,
  startingChoices,
  withBrief,
  withTyped,
} from "./choices.ts";
import { IssueChooser, PlaceChoosers } from "./choosers.tsx";
import { DraftState } from "./draft-state.tsx";
import styles from "./new-session.module.css";
import {
  dispatchDraft,
  type IssueDispatchContext,
  type NewSessionFacts,
  newSessionView,
} from "./new-session-view.ts";
import { agentGets } from "./new-session-words.ts";
import { type NewSessionActions, Notes } from "./notes.tsx";

export type DispatchResult = { ok: true } | ({ ok: false } & DispatchRefusal);

export interface NewSessionScreenProps
  extends NewSessionActions,
    Pick<ComposerProps, "attach" | "dictation"> {
  facts: NewSessionFacts;
  /** Repositories and issues are still on their way. */
  listsLoading: boolean;
  /** Counts when the screen is first drawn. */
  initial: NewSessionInitial;
  /** The issue's brief as a prompt; null when there is none. */
  draftFor: (issueEntityId: string) => Promise<string | null>;
  /** Left out where the backend does not know where an issue's work goes. */
  contextFor?: (issueEntityId: string) => Promise<IssueDispatchContext>;
  /** The place where the host keeps the person's words. */
  draftKey?: string;
  /** Hears the person's own words, as they are typed. */
  onTyped: (prompt: string) => void;
  /** Opens the session that it starts. */
  onStart: (draft: DispatchDraft) => Promise<DispatchResult>;
  onOpenExternal: (address: string) => void;
  keyboard: Platform;
}

/** Where a person hands an agent a piece of work: the prompt first, then where and how it runs. */
export function NewSessionScreen(props: NewSessionScreenProps) {
  const { facts, listsLoading, initial, keyboard, onStart, onTyped, onOpenExternal } = props;
  const [choices, setChoices] = useState(() => startingChoices(initial));
  const [refusal, setRefusal] = useState<DispatchErrorView>();
  const [isStarting, setStarting] = useState(false);
  const composer = useRef<ComposerHandle>(null);
  const attempt = useAttempt();
  const isShown = useIsShown();

  const { brief, context } = useIssueFacts(choices.issueEntityId, props);
  const view = newSessionView(facts, choices, context);
  const { target, harness, issue } = view;

  const edit = (next: NewSessionChoices) => {
    setChoices(next);
    setRefusal(undefined);
    attempt.end();
  };
  const mode = useModeChoice(harness?.id, view.permissionMode, (picked) => {
    if (harness) edit({ ...choices, modePick: { harness: harness.id, mode: picked } });
  });

  const start = async ({ message }: ComposerSendInput) => {
    const draft = dispatchDraft(view, choices, { message, key: attempt.keyFor(message) });
    if (!draft) return "refused";
    setStarting(true);
    setRefusal(undefined);
    const result = await onStart(draft).catch((): DispatchResult => ({ ok: false }));
    setStarting(false);
    if (result.ok) return "sent";
    const reason = dispatchErrorView(result, target);
    // Who has left is told on return.
    if (!isShown.current) throw new Error(reason.text);
    setRefusal(reason);
    return "refused";
  };

  useStartKeys({
    keyboard,
    onStart: () => composer.current?.send(),
    onPlace: (place) => {
      const targetKey = view.targets[place]?.key;
      if (targetKey) edit({ ...choices, targetKey });
      return targetKey !== undefined;
    },
  });

  const choosers = {
    facts,
    choices,
    view,
    listsLoading,
    keyboard,
    onOpenExternal,
    refused: refusal?.field,
    onEdit: edit,
  };
  const isMachine = target?.kind === "runtime";
  return (
    <div className={styles.screen}>
      <DraftState
        choices={choices}
        brief={brief}
        onUseBrief={(text) => {
          edit(withBrief(choices, text));
          composer.current?.focus();
        }}
      />
      <Composer
        handleRef={composer}
        autoFocus
        size="tall"
        submit="mod+enter"
        ariaLabel="Prompt"
        placeholder="What should the agent do?"
        draftKey={props.draftKey}
        value={choices.prompt}
        onValueChange={(prompt) => {
          edit(withTyped(choices, prompt));
          onTyped(prompt);
        }}
        onSend={start}
        sendLabel="Start"
        sendingLabel="Starting"
        sendBlocked={isStarting ? "Starting" : view.blocked}
        harness={harness?.id}
        attach={props.attach}
        dictation={props.dictation}
        corner={
          choices.prompt.trim() !== "" && (
            <CopyButton
              text={choices.prompt}
              label={choices.source === "brief" ? "Copy brief" : "Copy prompt"}
            />
          )
        }
        toolbar={
          <>
            <PlaceChoosers {...choosers} />
            {isMachine && mode.chip}
            <IssueChooser {...choosers} />
          </>
        }
      />
      <div className={styles.notes}>
        <Notes {...props} view={view} refusal={refusal} hasPrompt={choices.prompt.trim() !== ""}>
          {isMachine && mode.note}
          {issue && target && (
            <p>
              {agentGets({
                issueRef: issue.ref,
                targetKind: target.kind,
                repository: view.repository?.fullName,
                noRepository: view.noRepository,
                context,
              })}
            </p>
          )}
        </Notes>
      </div>
      <p className={styles.hint} data-hidden={isStarting || undefined}>
        {formatShortcut("mod+enter", keyboard)} start, {formatShortcut("alt+mod+1", keyboard)} to{" "}
        {TARGET_KEYS} pick where it runs, esc leave the composer
      </p>
    </div>
  );
}

/**
 * The key under which a draft starts one run only. A retry keeps it; whatever the person changes, words,
 * choices or files, makes another attempt.
 */
function useAttempt() {
  const attempt = useRef<{ key: string; message: string }>(undefined);
  return {
    keyFor(message: string): string {
      if (attempt.current?.message !== message) {
        attempt.current = { key: crypto.randomUUID(), message };
      }
      return attempt.current.key;
    },
    end() {
      attempt.current = undefined;
    },
  };
}

/** Both may come late or never: the start waits for neither. */
function useIssueFacts(
  issueEntityId: string | undefined,
  { draftFor, contextFor }: Pick<NewSessionScreenProps, "draftFor" | "contextFor">,
) {
  const brief = useScreenData(
    issueEntityId ? () => draftFor(issueEntityId) : undefined,
    `new-session-brief:${issueEntityId}`,
  );
  const context = useScreenData(
    issueEntityId && contextFor ? () => contextFor(issueEntityId) : undefined,
    `new-session-context:${issueEntityId}`,
  );
  return { brief: brief.data ?? undefined, context: context.data };
}

interface StartKeys {
  keyboard: Platform;
  onStart: () => void;
  /** Answers whether there is such a place, counted from 0. */
  onPlace: (place: number) => boolean;
}

/** They work wherever the focus is, once the element that has it left them alone. */
function useStartKeys({ keyboard, onStart, onPlace }: StartKeys): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented) return;
    if (event.key === "Enter" && (event.metaKey || event.ctrlKey)) {
      event.preventDefault();
      onStart();
      return;
    }
    const place = Array.from({ length: TARGET_KEYS }, (_, at) => at).find((at) =>
      matchesShortcut(event, `alt+mod+${at + 1}`, keyboard),
    );
    if (place !== undefined && onPlace(place)) event.preventDefault();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, []);
}
