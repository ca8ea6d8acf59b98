/** One line of a thread. Its id stays the same for as long as it is shown. */
export interface ThreadRow {
  id: string;
  /** Older history comes in right after it, not in front. Only the first row has it. */
  staysFirst?: boolean;
}

/** How many rows came in front of those that were there, but for the one that stays first. */
export function olderCount(before: readonly ThreadRow[], after: readonly ThreadRow[]): number {
  const start = before[0]?.staysFirst && after[0]?.staysFirst ? 1 : 0;
  if (before[start]?.id === after[start]?.id) return 0;
  const places = new Map(after.map(({ id }, place) => [id, place]));
  // Older history may join the first row and give it another id: the next one tells as well.
  for (const [before_, { id, staysFirst }] of before.entries()) {
    const place = staysFirst ? undefined : places.get(id);
    if (place !== undefined) return Math.max(0, place - before_);
  }
  return 0;
}
