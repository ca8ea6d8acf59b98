import { TEAMMATE_ASKS_GUIDE_URL } from "@quillmere/schema/docs-site.ts";
import { TextButton } from "../controls/button-link.tsx";

/** What a person agrees to who shares a repository, as the end of a sentence. */
export const SHARING_MEANS =
  "publishes your sessions and memories to the repository's git, for people who can read it, and lets teammates' agents ask your computer about it, never about a private session.";

export const ShareGuideLink = ({ onOpenExternal }: { onOpenExternal: (url: string) => void }) => (
  <TextButton quiet onClick={() => onOpenExternal(TEAMMATE_ASKS_GUIDE_URL)}>
    What sharing with your team covers
  </TextButton>
);
