import { type ReactNode, useState } from "react";
import { QuietButton } from "../controls/button.tsx";

const SHOWN_AT_FIRST = 4;

export interface FoldedListProps<Item> {
  items: readonly Item[];
  /** "sessions" */
  noun: string;
  /** One list item, with a key. */
  children: (item: Item) => ReactNode;
}

/** The first of many; a press shows the rest. */
export function FoldedList<Item>({ items, noun, children }: FoldedListProps<Item>) {
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? items : items.slice(0, SHOWN_AT_FIRST);
  const hidden = items.length - shown.length;
  return (
    <>
      <ul>{shown.map(children)}</ul>
      {hidden > 0 && (
        <QuietButton size="small" onClick={() => setWhole(true)}>
          Show {hidden} more {noun}
        </QuietButton>
      )}
    </>
  );
}
