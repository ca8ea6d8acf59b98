/*
 * Keeps an issue's local edits on top of what was read, for the components that show and change
 * it. Title and property edits go through the shared local changes, which work on a list, so the
 * issue is wrapped as a list of one. The description is held in its own state here.
 */
import type { IssueDetail, IssueRow } from "@quillmere/schema/procedures/issues.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import { useMemo, useState } from "react";
import { issueChange } from "../issues/issue-change.ts";
import type { PropertyField } from "../issues/issue-keys.ts";
import type { IssueWrites } from "../issues/issue-writes.ts";
import type { IssuePlaces } from "../issues/property-choices.tsx";
import { useLocalChanges } from "../live/use-local-changes.ts";
import type { IssueTitleProps } from "./issue-title.tsx";

export interface IssueChangesOptions {
  detail: IssueDetail;
  places: IssuePlaces;
  writes: IssueWrites;
  /** Reads the issue anew. */
  onChanged?: () => void;
}

const idOf = ({ entityId }: IssueRow) => entityId;

export type IssueChanges = ReturnType<typeof useIssueChanges>;

/** One issue as it was changed here. Every write shows at once, and a refused one goes back. */
export function useIssueChanges({ detail, places, writes, onChanged }: IssueChangesOptions) {
  const { entityId } = detail.issue;
  // Memoized so that the list keeps its identity until the issue itself changes.
  const row = useMemo(() => [detail.issue], [detail.issue]);
  const { rows, changes, errors, settled, rolledBack } = useLocalChanges(row, { idOf });

  const [told, setTold] = useState(detail.description);
  // Undefined means nothing was written here, while null means the description was emptied; hence
  // the test against undefined further down.
  const [written, setWritten] = useState<string | null>();
  // A newly read description replaces the local one. Setting state during render avoids showing
  // the outdated text first.
  if (told !== detail.description) {
    setTold(detail.description);
    setWritten(undefined);
  }

  const change = async (patch: Partial<IssueRow>, send: () => Promise<void>) => {
    await changes.mutate([entityId], patch, send);
    onChanged?.();
    // Read from a fresh snapshot, because `errors` in this closure dates from the render before
    // the write.
    return !changes.getSnapshot().errors.has(entityId);
  };
  return {
    issue: rows[0] ?? detail.issue,
    description: written === undefined ? detail.description : written,
    error: errors.get(entityId),
    mark: markOf(settled.has(entityId), rolledBack.has(entityId)),
    /** Answers whether the title was taken. */
    rename: (title: string) => change({ title }, () => writes.rename(entityId, title)),
    apply: async (field: PropertyField, choice: string) => {
      const made = issueChange(field, choice, places.people);
      if (made) await change(made.patch, () => made.send(writes, entityId));
    },
    /** Answers why it was refused. */
    describe: async (text: string, seen: string) => {
      setWritten(text || null);
      try {
        await writes.describe(entityId, text, seen);
        return undefined;
      } catch (refusal) {
        // Falls back to the description last read, then asks for a new reading.
        setWritten(undefined);
        onChanged?.();
        return sentenceOf(refusal) || "The description did not save. Try again.";
      }
    },
  };
}

function markOf(isSettled: boolean, isRolledBack: boolean): IssueTitleProps["mark"] {
  if (isRolledBack) return "rolled-back";
  return isSettled ? "settled" : undefined;
}
