/*
 * Builds the items of a right-click menu from what the host reports about the spot. An editable
 * spot gets spelling items first and then the edit actions, enabled as the page allows. Elsewhere
 * only copying is offered, and only for a selection that is more than blanks.
 */
import type { MenuItem, RightClick } from "@quillmere/desktop-host/host.ts";

const MAX_SUGGESTIONS = 5;

/** The menu of a right-click that the page leaves alone. Empty: no menu. */
export function editContextMenu(spot: RightClick): MenuItem[] {
  const { can } = spot;
  if (spot.editable) {
    return [
      ...spellingItems(spot),
      { does: "cut", enabled: can.cut },
      { does: "copy", enabled: can.copy },
      { does: "paste", enabled: can.paste },
      { kind: "separator" },
      { does: "select-all", enabled: can.selectAll },
    ];
  }
  return spot.selection.trim() === "" ? [] : [{ does: "copy", enabled: can.copy }];
}

/**
 * Ends with its own separator, so a word that is spelled right adds no stray line to the menu.
 */
function spellingItems({ misspelled, suggestions, replaceWord, addWord }: RightClick): MenuItem[] {
  if (misspelled === null) return [];
  const guesses: MenuItem[] = suggestions
    .slice(0, MAX_SUGGESTIONS)
    .map((word) => ({ label: word, click: () => replaceWord(word) }));
  return [
    ...(guesses.length > 0 ? guesses : [{ label: "No guesses found", enabled: false }]),
    ...(addWord ? [{ label: "Add to dictionary", click: () => addWord(misspelled) }] : []),
    { kind: "separator" },
  ];
}
