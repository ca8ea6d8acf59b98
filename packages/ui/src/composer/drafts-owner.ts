import { createContext, useContext } from "react";

/** The account whose half-written words a screen shows and keeps. None on Local, which knows no accounts. */
export const DraftsOwner = createContext<string | undefined>(undefined);

/** Names the draft that the reader has in a place. Each account of a computer has its own there. */
export function useOwnDrafts(): (place: string) => string {
  const owner = useContext(DraftsOwner);
  return (place) => (owner ? `${place}${OF}${owner}` : place);
}

const OF = "\0";

export const placeOf = (draftKey: string): string => draftKey.split(OF)[0] ?? "";
