import { createContext, useContext } from "react";

/** The account whose half-written words and the like a screen shows. None on Local, which knows no accounts. */
export const PlacesOwner = createContext<string | undefined>(undefined);

/** Keys what the reader keeps in a place. Each account of a computer has its own there. */
export function useOwnPlaces(): (place: string) => string {
  const owner = useContext(PlacesOwner);
  return (place) => (owner ? `${place}${OF}${owner}` : place);
}

const OF = "\0";

export const placeOf = (key: string): string => key.split(OF)[0] ?? "";
