import { isFault, sentenceOf } from "@quillmere/schema/words.ts";
import { ScreenFailure } from "@quillmere/ui/screen/screen-states.tsx";
import { CatchSideRead } from "@quillmere/ui/screen/side-read.tsx";
import { type ReactNode, useState } from "react";
import { MissingCode } from "./lazy.tsx";

export interface ContainedProps {
  /** What stopped, as a sentence. Left out, a part that fails leaves no trace but in the console. */
  what?: string;
  children: ReactNode;
}

/** A part of the window that fails here stays the only one that does. */
export function Contained({ what, children }: ContainedProps) {
  const [attempt, setAttempt] = useState(0);
  const tryAgain = async (error: unknown) => {
    // An update may have replaced the files of this page: only a fresh start has the new ones.
    if (error instanceof MissingCode) await error.loadAgain().catch(() => location.reload());
    setAttempt(attempt + 1);
  };
  const failed = (error: unknown) => {
    if (!what) return null;
    const isMissing = error instanceof MissingCode;
    const message = isMissing || isFault(error) ? "" : sentenceOf(error);
    return (
      <ScreenFailure
        what={isMissing ? error.message : what}
        failure={{ locked: false, message }}
        onRetry={() => void tryAgain(error)}
      />
    );
  };
  return (
    <CatchSideRead read={attempt} failed={failed}>
      {children}
    </CatchSideRead>
  );
}
