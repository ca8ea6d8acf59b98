import { ipcSentence } from "../errors/sentence.ts";

/** What every write of the settings answers: what came of it, or a sentence for the person. */
export type SettingsResult<Data = unknown> =
  { ok: true; data: Data } | { ok: false; error: string };

/** Runs a write. Its failure is an answer as well, and always has words. */
export async function settleWrite<Data>(
  run: () => Data | Promise<Data>,
): Promise<SettingsResult<Data>> {
  try {
    return { ok: true, data: await run() };
  } catch (failure) {
    return { ok: false, error: errorText(failure) };
  }
}

export const errorText = (failure: unknown): string =>
  ipcSentence(failure, "Quillmere could not be reached. Try again in a moment.");
