import {
  applyChange,
  type InboxBox,
  type InboxChange,
  type InboxRow,
} from "@quillmere/schema/inbox.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import {
  useCallback,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { attentionNow, onAttention } from "../live/attention.ts";
import { useVisit } from "../screen/visit.ts";
import { type BoxChoices, boxView, keyAfter, staysIn } from "./box-view.ts";
import { announceInboxSeen } from "./inbox-seen.ts";
import type { InboxWrites } from "./inbox-writes.ts";
import { type Marks, useInboxRows } from "./use-inbox-rows.ts";

export interface BoxState extends BoxChoices {
  box: InboxBox;
  /** Why the last change was refused. */
  error?: string;
  /** What was done last. */
  notice?: string;
}

const opened = (box: InboxBox): BoxState => ({ box, filter: "all", isActivityShown: false });

/** What a box shows, what the person chose in it, and how its rows change. Each box begins anew. */
export function useInboxBox(
  answer: readonly InboxRow[],
  box: InboxBox,
  writes: InboxWrites,
  now: () => number = Date.now,
) {
  const visit = useVisit();
  const [state, setState] = useState<BoxState>(() => ({
    ...opened(box),
    selectedKey: visit.focusedId,
  }));
  if (state.box !== box) setState(opened(box));
  const { rows, changes } = useInboxRows(answer, box, state.selectedKey);
  // A refusal may come when another box is open: it is told there.
  const update = useCallback(
    (changed: Partial<BoxState>) => setState((before) => ({ ...before, ...changed })),
    [],
  );

  const { filter, selectedKey, isActivityShown } = state;
  const view = useMemo(
    () => boxView(rows, box, { filter, selectedKey, isActivityShown }),
    [rows, box, filter, selectedKey, isActivityShown],
  );
  const { current, shown } = view;

  const change = (keys: readonly string[], how: InboxChange) => {
    const changed = rows.filter(({ key }) => keys.includes(key));
    const [first] = changed;
    if (!first) return;
    const after = (row: InboxRow) => ({ ...row, state: applyChange(row.state, how, now()) });
    const leaves = current && keys.includes(current.key) && !staysIn(box, after(current));
    const next = leaves && { selectedKey: keyAfter(shown, current.key, keys) };
    update({ error: undefined, ...next });
    const sent = writes.mark(keys, how);
    void changes.mutate(keys, marksIn(how, after(first)), () => sent);
    sent.then(
      () => {
        const { read, archived, deleted } = how;
        if ([read, archived, deleted].some((part) => part !== undefined)) announceInboxSeen();
      },
      (refusal) => update({ error: sentenceOf(refusal) }),
    );
  };

  // News above it must not take the place of the row that is open.
  const currentKey = current?.key;
  useEffect(() => {
    if (currentKey !== selectedKey) update({ selectedKey: currentKey });
    visit.focusedId = currentKey;
  }, [currentKey, selectedKey, update, visit]);
  useReadWhenOpened(box, current, (key) => change([key], { read: true }));
  return { rows, state, update, ...view, change };
}

/** The marks that a change sets, and no others: a refusal takes back only these. */
function marksIn({ deleted, ...marks }: InboxChange, { state }: InboxRow): Partial<Marks> {
  return deleted === undefined ? marks : { ...marks, deletedAt: state.deletedAt };
}

/**
 * A row is read once it is open in a window that the person has before them. One that they mark as
 * unread stays so until they open it again.
 */
function useReadWhenOpened(
  box: InboxBox,
  current: InboxRow | undefined,
  onRead: (key: string) => void,
): void {
  const isSeen = useSyncExternalStore(onAttention, () => attentionNow() === "focused");
  const openedKey = useRef<string>(undefined);
  const read = useEffectEvent(() => {
    if (current && !current.state.read) onRead(current.key);
  });
  const key = current && `${box} ${current.key}`;
  useEffect(() => {
    if (!isSeen || openedKey.current === key) return;
    openedKey.current = key;
    read();
  }, [isSeen, key]);
}
