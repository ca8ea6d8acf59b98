import { useState } from "react";

/** The place of the chosen row: the first one again whenever one of `listed` changes. */
export function useCursor(listed: readonly unknown[]): [at: number, move: (at: number) => void] {
  const [cursor, setCursor] = useState({ at: 0, listed });
  const isSameList = listed.every((value, index) => value === cursor.listed[index]);
  return [isSameList ? cursor.at : 0, (at) => setCursor({ at, listed })];
}
