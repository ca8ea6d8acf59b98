import { keptStorage } from "@quillmere/ui/live/kept-storage.ts";
import { readStoredJson, writeStoredJson } from "@quillmere/ui/live/stored-json.ts";
import { z } from "zod";

const KEY = "quillmere.desktop.firstRun.outcome.v1";

const FirstRunOutcome = z.object({
  /** The names of the repositories that setting up turned on. */
  repositories: z.array(z.string()),
  /** How many earlier sessions it brought in. */
  imported: z.number(),
});
export type FirstRunOutcome = z.infer<typeof FirstRunOutcome>;

/** What setting up did, until the person has seen their first session. */
export function readFirstRunOutcome(): FirstRunOutcome | undefined {
  return FirstRunOutcome.safeParse(readStoredJson(keptStorage, KEY)).data;
}

export function rememberFirstRunOutcome(outcome: FirstRunOutcome): void {
  writeStoredJson(keptStorage, KEY, outcome);
}

export function clearFirstRunOutcome(): void {
  try {
    keptStorage.removeItem(KEY);
  } catch {
    // A store that refuses had none.
  }
}
