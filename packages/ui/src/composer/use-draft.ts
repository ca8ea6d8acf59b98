import { useCallback, useState, useSyncExternalStore } from "react";
import { useOwnDrafts } from "./drafts-owner.ts";
import { type Edit, shownDrafts } from "./shown-drafts.ts";

/**
 * A text that outlives its place on the screen, the window and the app.
 *
 * Once a wait is over, give a function: the text may have grown meanwhile, also in another field, of
 * someone who has left this one and come back.
 */
export function useDraft(
  place: string | undefined,
): [text: string, write: (edit: Edit) => void, forget: () => void] {
  const own = useOwnDrafts();
  const key = place && own(place);
  const [placeless, setPlaceless] = useState("");
  const show = useCallback(
    (onChange: () => void) => (key === undefined ? () => {} : shownDrafts.show(key, onChange)),
    [key],
  );
  const text = useSyncExternalStore(show, () => (key === undefined ? "" : shownDrafts.read(key)));
  if (key === undefined) return [placeless, setPlaceless, () => {}];
  return [text, (edit) => shownDrafts.edit(key, edit), () => shownDrafts.forget(key)];
}
