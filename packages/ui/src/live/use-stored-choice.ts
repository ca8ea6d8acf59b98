import { useState } from "react";
import { keptStorage } from "./kept-storage.ts";

/** What the window keeps under a key. A store that fails only forgets. */
export function readStored(key: string): string | null {
  try {
    return keptStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeStored(key: string, value: string): void {
  try {
    keptStorage.setItem(key, value);
  } catch {
    // It holds until the view goes.
  }
}

/** The choice that the person made last, in any window; the first one until there is one. */
export function useStoredChoice<Choice extends string>(
  key: string,
  choices: readonly [Choice, ...Choice[]],
): [choice: Choice, choose: (choice: Choice) => void] {
  const [choice, setChoice] = useState(() => {
    const stored = readStored(key);
    return choices.find((one) => one === stored) ?? choices[0];
  });
  const choose = (chosen: Choice) => {
    setChoice(chosen);
    writeStored(key, chosen);
  };
  return [choice, choose];
}
