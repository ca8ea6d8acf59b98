import type { WendrelRef } from "@quillmere/schema/assistant.ts";
import { Plus } from "lucide-react";
import {
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { Composer, type ComposerHandle } from "../composer/composer.tsx";
import type { DictationEngine } from "../composer/use-dictation.ts";
import { SecondaryButton } from "../controls/button.tsx";
import { useFollow } from "../conversation/thread/use-follow.ts";
import { ScreenHeader } from "../screen/screen-header.tsx";
import { type NamedPlace, useTabNames } from "../tabs/use-tab-names.ts";
import type { WendrelActions } from "./actions.ts";
import { WendrelAnswer, type WendrelAnswerProps } from "./answer.tsx";
import type { WendrelConversation } from "./conversation.ts";
import { KeyNeeded, KeyNeededLine } from "./key-needed.tsx";
import type { WendrelReply } from "./reply.ts";
import styles from "./surface.module.css";
import { WendrelWelcome } from "./welcome.tsx";

/** As much as the assistant takes. */
const MAX_QUESTION = 4_000;
const DETAIL = "Workspace agent · reads what you can see · asks before it changes anything";

const NO_CLOUD = "Cloud runs are not available in this workspace yet.";

export interface WendrelHeaderProps {
  /** The keys that lead here. */
  hint?: string;
  /** Stands beside the name. */
  detail?: string;
  /** Stands before the name, in place of the assistant's glyph. */
  icon?: ReactNode;
  children?: ReactNode;
}

export const WendrelHeader = ({ detail = DETAIL, ...props }: WendrelHeaderProps) => (
  <ScreenHeader place="wendrel" title="Wendrel" detail={detail} {...props} />
);

export interface WendrelSurfaceProps extends Omit<WendrelHeaderProps, "children"> {
  conversation: WendrelConversation;
  actions: WendrelActions;
  /** Whose questions are written here: a half-written one stays in its workspace. */
  workspace: string;
  /** Asked once, when the screen is first shown. */
  initialQuestion?: string;
  /** A model answers here, unless the app knows that none does. */
  available?: boolean;
  /** Runs can go to the cloud. */
  cloud?: boolean;
  /** Says that none can. */
  cloudNotice?: string;
  /** Questions to begin with. Left out until they are known. */
  suggestions?: readonly string[];
  headerActions?: ReactNode;
  /** Leads to where the person gives the assistant a key of their own. */
  onAddKey?: () => void;
  nameOf?: WendrelAnswerProps["nameOf"];
  dictation?: DictationEngine;
}

/** The assistant's screen: what was asked and answered, and the box for the next question. */
export function WendrelSurface(props: WendrelSurfaceProps) {
  const { conversation, available = true, suggestions, onAddKey } = props;
  const { cloud = false, cloudNotice = NO_CLOUD } = props;
  const { replies, threadId, busy, unsent } = useSyncExternalStore(
    conversation.subscribe,
    conversation.getSnapshot,
  );
  const composer = useRef<ComposerHandle>(null);
  const [hasAskedInVain, setAskedInVain] = useState(false);
  const needsKey = !available && onAddKey !== undefined;
  const isSilent = !available && !needsKey;

  const takeUnsent = useEffectEvent((question: string) => {
    const typed = composer.current?.textarea?.value;
    composer.current?.setText([typed, question].filter(Boolean).join("\n"));
    conversation.takeUnsent();
  });
  useEffect(() => {
    if (available && unsent !== undefined) takeUnsent(unsent);
  }, [available, unsent]);

  // Another conversation took the place of the one that was pressed on.
  const [first] = replies;
  useEffect(() => composer.current?.focus(), [first?.id]);

  const ask = (question: string): boolean => {
    if (busy) return false;
    setAskedInVain(!available);
    if (available) void conversation.ask(question);
    return available;
  };
  const begin = useEffectEvent(() => {
    if (props.initialQuestion) ask(props.initialQuestion);
  });
  useEffect(() => begin(), []);
  const stop = () => {
    conversation.stop();
    composer.current?.focus();
  };
  return (
    <div className={styles.surface}>
      <WendrelHeader hint={props.hint} detail={props.detail} icon={props.icon}>
        {props.headerActions}
        {threadId && (
          <SecondaryButton
            disabled={busy}
            onClick={() => {
              setAskedInVain(false);
              conversation.reset();
            }}
          >
            <Plus size={14} />
            New conversation
          </SecondaryButton>
        )}
      </WendrelHeader>
      {isSilent && (
        <p role="status" className={styles.silent}>
          Wendrel has no model on this deployment yet, so it cannot answer. Ask the person who runs
          Quillmere here to set its chat model.
        </p>
      )}
      {replies.length > 0 && <Thread key={first?.id} {...props} replies={replies} />}
      {replies.length === 0 &&
        (needsKey ? (
          <KeyNeeded onAddKey={onAddKey} />
        ) : (
          <WendrelWelcome
            {...props}
            available={available}
            cloudNotice={cloud ? undefined : cloudNotice}
            onAsk={ask}
          />
        ))}
      <div className={styles.foot}>
        {needsKey && (hasAskedInVain || unsent !== undefined) && (
          <KeyNeededLine onAddKey={onAddKey} isTold={replies.length === 0} />
        )}
        {replies.length > 0 && available && (
          <div className={styles.again}>
            {suggestions?.map((question) => (
              <SecondaryButton
                key={question}
                size="small"
                disabled={busy}
                onClick={() => ask(question)}
              >
                {question}
              </SecondaryButton>
            ))}
          </div>
        )}
        <Composer
          handleRef={composer}
          autoFocus
          draftKey={`wendrel:${props.workspace}`}
          ariaLabel="Ask Wendrel"
          placeholder="Ask Wendrel to catch you up, pick an owner, or put an agent on a ticket"
          disabledReason={isSilent ? "Wendrel is not available on this backend" : undefined}
          maxLength={MAX_QUESTION}
          dictation={props.dictation}
          sendLabel="Ask"
          hideSend={busy}
          trailing={busy && <SecondaryButton onClick={stop}>Stop</SecondaryButton>}
          onSend={async ({ text }) => (ask(text) ? undefined : "refused")}
        />
      </div>
    </div>
  );
}

/** In px: how far down the person had read when they looked at another screen. */
const places = new WeakMap<WendrelConversation, { firstId?: number; top?: number }>();

interface ThreadProps extends Pick<WendrelSurfaceProps, "conversation" | "actions" | "nameOf"> {
  replies: readonly WendrelReply[];
}

function Thread({ conversation, actions, nameOf, replies }: ThreadProps) {
  const { refs, threadId, decisions } = conversation.getSnapshot();
  const linked = useMemo(
    () => [...refs, ...[...decisions.values()].flatMap(({ created }) => created)],
    [refs, decisions],
  );
  useTabNames(linked, placeOf);
  const firstId = replies[0]?.id;
  const [start] = useState(() => {
    const left = places.get(conversation);
    return left?.firstId === firstId ? left?.top : undefined;
  });
  // A card that is decided has another height, and a run that it started stands at its foot.
  const contentVersion = sizeOf(replies) + decisions.size;
  const { scrollRef, following, follow } = useFollow({ contentVersion, start });
  const leave = useEffectEvent(() => {
    const top = following ? undefined : scrollRef.current?.scrollTop;
    places.set(conversation, { firstId, top });
  });
  useLayoutEffect(() => () => leave(), []);

  // A new question stands at the end, wherever the person has read meanwhile.
  const shown = useRef(replies.length);
  const goToEnd = useEffectEvent(() => {
    if (shown.current !== replies.length) follow();
    shown.current = replies.length;
  });
  useEffect(() => goToEnd(), [replies.length]);
  return (
    <div ref={scrollRef} className={styles.column}>
      <div>
        {replies.map((reply) => (
          <WendrelAnswer
            key={reply.id}
            reply={reply}
            refs={refs}
            threadId={threadId}
            decisions={decisions}
            onDecided={conversation.decided}
            nameOf={nameOf}
            actions={actions}
          />
        ))}
      </div>
    </div>
  );
}

function placeOf({ kind, id, label, href, meta }: WendrelRef): NamedPlace {
  // An issue without a title goes by its reference alone.
  const idText = kind === "issue" && label !== id ? id : undefined;
  return { href, title: label, idText, agent: kind === "session" ? meta?.agent : undefined };
}

/** Another number for every change that a reply shows. */
const sizeOf = (replies: readonly WendrelReply[]): number =>
  replies.reduce(
    (size, { text, steps, proposals, streaming }) =>
      size + text.length + steps.length + proposals.length + (streaming ? 1 : 2),
    0,
  );
