import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useState } from "react";
import type { ActionResult } from "../../shared/channels.ts";
import { useBridge } from "../shell/shell-context.ts";

const LINES_KEPT = 41;

export interface SetupLine {
  /** Its place among all lines of the run. */
  n: number;
  text: string;
}

export type LocalSetupPhase =
  { phase: "intro" } | { phase: "running" } | { phase: "failed"; error: string };

/** Keeps a long run from growing without end: the last lines tell what it does. */
const withLine = (lines: readonly SetupLine[], text: string): SetupLine[] =>
  [...lines, { n: (lines.at(-1)?.n ?? 0) + 1, text }].slice(-LINES_KEPT);

/** Sets Local up on this computer. The lines of a failed run stay until the next one. */
export function useLocalSetup(onDone: () => void) {
  const { shell } = useBridge();
  const [step, setStep] = useState<LocalSetupPhase>({ phase: "intro" });
  const [lines, setLines] = useState<readonly SetupLine[]>([]);

  const run = async (options: { move: boolean }) => {
    setStep({ phase: "running" });
    setLines([]);
    const end = shell.onLocalSetupLine((text) => setLines((before) => withLine(before, text)));
    const result = await shell.setUpLocal(options).catch(failed);
    end();
    if (result.ok) onDone();
    else setStep({ phase: "failed", error: result.message });
  };
  return { ...step, lines, run };
}

const failed = (failure: unknown): ActionResult => ({
  ok: false,
  message: ipcSentence(failure, "Setting up Local did not finish."),
});
