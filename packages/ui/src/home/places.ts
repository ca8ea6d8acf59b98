import { useState } from "react";

/** Where a row stands. One that left keeps its place for a while, and does nothing any more. */
export interface Place {
  id: string;
  isGone: boolean;
}

export interface Placed<Row> extends Place {
  row: Row;
}

/** At most so many rows of a list are shown. */
export const MAX_SHOWN = 6;

/** The first rows of a list, in its order. */
export function inOrder<Row>(
  rows: readonly Row[],
  idOf: (row: Row) => string,
): readonly Placed<Row>[] {
  return rows.slice(0, MAX_SHOWN).map((row) => ({ id: idOf(row), row, isGone: false }));
}

/** What is shown keeps its places and says what is true now; what is new follows it. */
export function keepPlaces<Row>(
  shown: readonly Placed<Row>[],
  rows: readonly Row[],
  idOf: (row: Row) => string,
): readonly Placed<Row>[] {
  const now = new Map(rows.map((row) => [idOf(row), row]));
  const kept = shown.map(({ id, row }) => ({ id, row: now.get(id) ?? row, isGone: !now.has(id) }));
  const known = new Set(shown.map(({ id }) => id));
  return [...kept, ...inOrder(rows, idOf).filter(({ id }) => !known.has(id))];
}

/** The rows to draw. While somebody reads them, none changes its place. */
export function usePlaces<Row>(
  rows: readonly Row[],
  idOf: (row: Row) => string,
  isRead: boolean,
): readonly Placed<Row>[] {
  const [shown, setShown] = useState<readonly Placed<Row>[]>([]);
  const next = isRead ? keepPlaces(shown, rows, idOf) : inOrder(rows, idOf);
  if (isSamePlaces(shown, next)) return shown;
  setShown(next);
  return next;
}

function isSamePlaces<Row>(one: readonly Placed<Row>[], other: readonly Placed<Row>[]): boolean {
  return (
    one.length === other.length &&
    one.every(({ id, row, isGone }, place) => {
      const next = other[place];
      return id === next?.id && row === next.row && isGone === next.isGone;
    })
  );
}
