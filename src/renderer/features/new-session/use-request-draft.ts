import { readDraft, withoutSent } from "@quillmere/ui/composer/drafts.ts";
import { useDraft } from "@quillmere/ui/composer/use-draft.ts";
import type { NewSessionInitial } from "@quillmere/ui/new-session/choices.ts";
import { useState } from "react";
import type { NewSessionRoute } from "../../shell/window-places.ts";

/**
 * What New session begins with: the words that the person left there, else those of the request. They
 * are kept until a run has started with them.
 */
export function useRequestDraft(request: NewSessionRoute | undefined, now = Date.now) {
  const [place] = useState(() => placeOf(request, now()));
  const [kept, keep] = useDraft(place);
  const { prompt, repository, issue } = request ?? {};
  const initial: NewSessionInitial = {
    ...(kept ? { prompt: kept } : { prompt, drafted: issue !== undefined }),
    repository,
    issueEntityId: issue,
  };
  return {
    place,
    initial,
    keep,
    /** A run has started with the words of now. What is typed until then stays. */
    remove: () => keep((latest) => withoutSent(latest, kept)),
  };
}

/** Words that come with a request never take the place of others. */
function placeOf({ issue, prompt }: Partial<NewSessionRoute> = {}, now: number): string {
  if (issue) return `new:issue:${issue}`;
  const isFree = !prompt || readDraft("new", now) === "";
  return isFree ? "new" : `new:${prompt}`;
}
