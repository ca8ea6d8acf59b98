import { ipcSentence } from "./sentence.ts";

/** What an action answers: that it is done, or a sentence for the person. */
export type Outcome<Fields = unknown> = ({ ok: true } & Fields) | { ok: false; message: string };

/** An action's answer. One that breaks off says why as well, `fallback` when it has no words. */
export async function outcomeOf<Fields>(
  act: () => Promise<Outcome<Fields>>,
  fallback: string,
): Promise<Outcome<Fields>> {
  try {
    return await act();
  } catch (failure) {
    return { ok: false, message: ipcSentence(failure, fallback) };
  }
}
