import { useEffect, useRef, useState } from "react";
import { ipcSentence } from "../errors/sentence.ts";

export interface DictationSession {
  stop(): void;
}

/** Turns speech into text. */
export interface DictationEngine {
  /** The tooltip of the button that begins. */
  description: string;
  start(handlers: {
    onPartial(words: string): void;
    onFinal(words: string): void;
    onError(message: string): void;
    onEnd(): void;
  }): Promise<DictationSession>;
}

export interface Dictation {
  available: boolean;
  description?: string;
  listening: boolean;
  /** The words heard so far. */
  partial: string;
  error?: string;
  start(): Promise<void>;
  stop(): void;
  toggle(): void;
  clearError(): void;
}

/** One dictation at a time. `onWords` gets what was said, bit by bit. */
export function useDictation(
  engine: DictationEngine | undefined,
  onWords: (words: string) => void,
): Dictation {
  const session = useRef<{ stop?: () => void }>(undefined);
  const [listening, setListening] = useState(false);
  const [partial, setPartial] = useState("");
  const [error, setError] = useState<string>();

  const end = () => {
    session.current = undefined;
    setListening(false);
    setPartial("");
  };
  const stop = () => {
    session.current?.stop?.();
    end();
  };
  const start = async () => {
    if (!engine || session.current) return;
    const own: { stop?: () => void } = {};
    session.current = own;
    setError(undefined);
    setPartial("");
    setListening(true);
    const ifOwn = (run: () => void) => session.current === own && run();
    try {
      const started = await engine.start({
        onPartial: (words) => ifOwn(() => setPartial(words)),
        onFinal: (words) => ifOwn(() => words && onWords(words)),
        onError: (message) => ifOwn(() => setError(message)),
        onEnd: () => ifOwn(end),
      });
      if (session.current === own) own.stop = () => started.stop();
      else started.stop();
    } catch (failure) {
      ifOwn(() => {
        end();
        setError(ipcSentence(failure, "Dictation could not start."));
      });
    }
  };
  useEffect(() => () => session.current?.stop?.(), []);
  return {
    available: engine !== undefined,
    description: engine?.description,
    listening,
    partial,
    error,
    start,
    stop,
    toggle: () => (session.current ? stop() : void start()),
    clearError: () => setError(undefined),
  };
}

/** The operating system listens and types into the focused box by itself. */
export function systemDictationEngine(
  begin: () => Promise<void>,
  description: string,
): DictationEngine {
  return {
    description,
    async start({ onEnd }) {
      await begin();
      onEnd();
      return { stop() {} };
    },
  };
}
