import { useDraft } from "../composer/use-draft.ts";

/** What stands in a half-filled form. It outlives the page, until the form forgets it. */
export function useFormDraft<Filled>(draftKey: string, initial: Filled) {
  const [kept, keep] = useDraft(draftKey);
  const filled: Filled = kept ? JSON.parse(kept) : initial;
  return {
    filled,
    change: (part: Partial<Filled>) => keep(JSON.stringify({ ...filled, ...part })),
    /** Who has left the form and come back may have filled in something else by then. */
    forget: () => keep((latest) => (latest === kept ? "" : latest)),
  };
}
