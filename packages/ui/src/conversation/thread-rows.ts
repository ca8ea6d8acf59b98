/** One line of a thread. Its id stays the same for as long as it is shown. */
export interface ThreadRow {
  id: string;
}

/** How many rows came in front of those that were there. */
export function olderCount(before: readonly ThreadRow[], after: readonly ThreadRow[]): number {
  if (before[0]?.id === after[0]?.id) return 0;
  const places = new Map(after.map(({ id }, place) => [id, place]));
  // Older history may join the first row and give it another id: the next one tells as well.
  for (const [before_, { id }] of before.entries()) {
    const place = places.get(id);
    if (place !== undefined) return Math.max(0, place - before_);
  }
  return 0;
}
