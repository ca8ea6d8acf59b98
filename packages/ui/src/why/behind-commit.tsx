import { History } from "lucide-react";
import { SecondaryButton } from "../controls/button.tsx";
import { useSessionRoot } from "../session/context.tsx";
import { useWhyOpener } from "./why-opener.tsx";

export interface BehindCommitProps {
  sha: string;
  /** The commit's repository; the session's own when it is not known. */
  root?: string | null;
}

/** The way from a commit to the sessions behind it, where the page has one. */
export function BehindCommit({ sha, root }: BehindCommitProps) {
  const sessionRoot = useSessionRoot();
  const openWhy = useWhyOpener();
  if (!openWhy) return null;
  return (
    <SecondaryButton size="small" onClick={() => openWhy(sha, root ?? sessionRoot)}>
      <History size={13} aria-hidden />
      Sessions behind this commit
    </SecondaryButton>
  );
}
