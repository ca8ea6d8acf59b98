import { ipcSentence } from "@quillmere/ui/errors/sentence.ts";
import { useState } from "react";
import type { ActionResult } from "../../shared/channels.ts";
import { useBridge } from "../shell/shell-context.ts";

/** Of a long run the last lines tell what it does. */
const LINES_KEPT = 41;

export type LocalSetupPhase =
  { phase: "intro" } | { phase: "running" } | { phase: "failed"; error: string };

/** Sets Local up on this computer. The lines of a failed run stay until the next one. */
export function useLocalSetup(onDone: () => void) {
  const { shell } = useBridge();
  const [step, setStep] = useState<LocalSetupPhase>({ phase: "intro" });
  const [lines, setLines] = useState<readonly string[]>([]);

  const run = async (options: { move: boolean }) => {
    setStep({ phase: "running" });
    setLines([]);
    const end = shell.onLocalSetupLine((line) =>
      setLines((before) => [...before, line].slice(-LINES_KEPT)),
    );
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
