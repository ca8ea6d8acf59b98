import { useId, useState } from "react";
import { isComposing } from "../../../keyboard/typing.ts";
import type { Mention } from "./mention.ts";
import { type RefChoice, useRefSearch } from "./ref-search.ts";

/** A key press, of the browser or of the view library. */
interface Press {
  key: string;
  isComposing?: boolean;
  keyCode?: number;
}

export interface PickerUse {
  /** Nothing while the picker is closed. */
  mention: Mention | undefined;
  onPick: (choice: RefChoice) => void;
  /** The person wants no picker for this "@". */
  onDismiss: () => void;
}

/** The choices for the "@" being typed, and the keys that belong to them. */
export function usePicker({ mention, onPick, onDismiss }: PickerUse) {
  const id = useId();
  const search = useRefSearch(mention?.query);
  const key = `${mention?.start}:${mention?.query}`;
  const [highlight, setHighlight] = useState({ key, index: 0 });
  const { choices } = search;
  const last = choices.length - 1;
  const active = highlight.key === key ? Math.min(highlight.index, Math.max(last, 0)) : 0;
  const setActive = (index: number) => setHighlight({ key, index });
  // Until the search answers, the choices are those for earlier words.
  const isFor = ({ label, detail = "" }: RefChoice, query: string) =>
    !search.isBusy || `${label} ${detail}`.toLowerCase().includes(query.trim().toLowerCase());

  /** Whether the picker took the key. */
  const press = (event: Press): boolean => {
    if (!mention || isComposing(event)) return false;
    if (event.key === "Escape") {
      onDismiss();
      return true;
    }
    const choice = choices[active];
    if (!choice) return false;
    if (event.key === "ArrowDown") setActive(active === last ? 0 : active + 1);
    else if (event.key === "ArrowUp") setActive(active === 0 ? last : active - 1);
    else if (event.key !== "Enter" && event.key !== "Tab") return false;
    else if (active === 0 && !isFor(choice, mention.query)) return false;
    else onPick(choice);
    return true;
  };
  return { list: { ...search, id, active, onPick, onHover: setActive }, press };
}
