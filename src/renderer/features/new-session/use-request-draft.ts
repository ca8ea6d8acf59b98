import { withoutSent } from "@quillmere/ui/composer/drafts.ts";
import { useOwnDrafts } from "@quillmere/ui/composer/drafts-owner.ts";
import { shownDrafts } from "@quillmere/ui/composer/shown-drafts.ts";
import { filesPlace } from "@quillmere/ui/composer/use-attachments.ts";
import { useDraft } from "@quillmere/ui/composer/use-draft.ts";
import { isUnderWay } from "@quillmere/ui/composer/use-sending.ts";
import type { NewSessionInitial } from "@quillmere/ui/new-session/choices.ts";
import { useEffect, useEffectEvent, useState } from "react";
import { shellWorkspaceKey } from "../../../shared/workspace-keys.ts";
import { useShell } from "../../shell/shell-context.ts";
import type { NewSessionRoute } from "../../shell/window-places.ts";

/**
 * What New session begins with: the words that the person wrote there when another request or a crash came,
 * else those of the request. They are kept until a run has started with them.
 */
export function useRequestDraft(request: NewSessionRoute | undefined, isClosed: () => boolean) {
  const shell = useShell();
  const own = useOwnDrafts();
  const [place] = useState(() => {
    const free = `new:${shellWorkspaceKey(shell)}:`;
    return placeOf(free, request, shownDrafts.read(own(free)) === "");
  });
  const [kept, keep] = useDraft(place);
  const forget = useEffectEvent(() => {
    // A start that nobody has answered yet may be refused.
    if (!isClosed() || isUnderWay(own(place))) return;
    for (const kind of [place, filesPlace(place)]) shownDrafts.forget(own(kind));
  });
  useEffect(() => () => forget(), []);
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
function placeOf(
  place: string,
  { issue, prompt }: Partial<NewSessionRoute> = {},
  isFree: boolean,
): string {
  if (issue) return `${place}issue:${issue}`;
  return isFree || !prompt ? place : `${place}${prompt}`;
}
