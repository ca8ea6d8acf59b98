import type { Dialogs } from "@quillmere/desktop-host/host.ts";

/** A backend that does not answer must not hold the quit. */
const LONGEST_COUNT_MS = 3_000;
const QUIT = 0;
const CANCEL = 1;

/** Whether to go on. The question stops no run: it only tells that live ones keep going. */
export async function confirmQuit(
  countLiveRuns: () => Promise<number>,
  ask: Dialogs["ask"],
): Promise<boolean> {
  const liveRuns = await within(LONGEST_COUNT_MS, countLiveRuns).catch(() => 0);
  if (liveRuns <= 0) return true;
  return (await ask(quitPrompt(liveRuns)).catch(() => QUIT)) === QUIT;
}

function quitPrompt(liveRuns: number): Parameters<Dialogs["ask"]>[0] {
  const runs = liveRuns === 1 ? "1 run on this Mac keeps" : `${liveRuns} runs on this Mac keep`;
  return {
    kind: "question",
    message: `${runs} going after you quit.`,
    detail: "Open Quillmere again from the menu bar to see them.",
    buttons: ["Quit", "Cancel"],
    defaultButton: QUIT,
    closeButton: CANCEL,
  };
}

function within<Answer>(ms: number, work: () => Promise<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`No answer within ${ms} ms.`)), ms);
    work()
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}
