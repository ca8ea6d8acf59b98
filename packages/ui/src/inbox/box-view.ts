import { countsAsNew, type InboxBox, type InboxRow, inBox } from "@quillmere/schema/inbox.ts";
import { type InboxFilter, isActivity, matchesFilter, newestFirst } from "./inbox-model.ts";

export interface BoxChoices {
  filter: InboxFilter;
  selectedKey?: string;
  /** What agents did around the workspace stands among the other rows. */
  isActivityShown: boolean;
}

export interface BoxView {
  /** Every row of the box. */
  kept: readonly InboxRow[];
  /** Those of the filter that agents made. */
  activity: readonly InboxRow[];
  isUnfolded: boolean;
  shown: readonly InboxRow[];
  current: InboxRow | undefined;
  newCount: number;
}

/** Whether a row has its place in a box that is open. Reading it there does not take it away. */
export const staysIn = (box: InboxBox, row: Pick<InboxRow, "attention" | "state">): boolean =>
  inBox(box === "unread" ? "inbox" : box, row);

export function boxView(rows: readonly InboxRow[], box: InboxBox, choices: BoxChoices): BoxView {
  const { filter, selectedKey, isActivityShown } = choices;
  const kept = newestFirst(rows).filter((row) => staysIn(box, row));
  const visible = kept.filter((row) => matchesFilter(row, filter));
  const isUnfolded = isActivityShown || filter === "sessions";
  const shown = isUnfolded ? visible : visible.filter((row) => !isActivity(row));
  const hasNew = box === "inbox" || box === "unread";
  return {
    kept,
    activity: visible.filter(isActivity),
    isUnfolded,
    shown,
    current: shown.find(({ key }) => key === selectedKey) ?? shown[0],
    newCount: hasNew ? kept.filter(countsAsNew).length : 0,
  };
}

/** Which row is open once some are gone: the next one below, else the nearest one above. */
export function keyAfter(
  shown: readonly InboxRow[],
  currentKey: string,
  gone: readonly string[],
): string | undefined {
  const at = shown.findIndex(({ key }) => key === currentKey);
  const isLeft = ({ key }: InboxRow) => !gone.includes(key);
  return (shown.slice(at + 1).find(isLeft) ?? shown.slice(0, at).findLast(isLeft))?.key;
}
