import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { readDraft, writeDraft } from "./drafts.ts";

const STILL_MS = 250;

/**
 * A text that outlives its place on the screen, the window and the app. It is written once it has
 * been still for a moment, and at the latest when the place, its key or the page goes.
 */
export function useDraft(
  key: string | undefined,
  now: () => number = Date.now,
): [string, (text: string) => void] {
  const read = () => (key === undefined ? "" : readDraft(key, now()));
  const [draft, setDraft] = useState(() => ({ key, text: read() }));
  const pending = useRef<ReturnType<typeof setTimeout>>(undefined);
  const latest = useRef(draft);

  const save = useEffectEvent(() => {
    if (pending.current === undefined) return;
    clearTimeout(pending.current);
    pending.current = undefined;
    const { key: place, text } = latest.current;
    if (place !== undefined) writeDraft(place, text, now());
  });

  const isOther = draft.key !== key;
  useLayoutEffect(() => {
    if (!isOther) return;
    save();
    latest.current = { key, text: read() };
    setDraft(latest.current);
  }, [isOther, key]);

  useEffect(() => {
    const saveNow = () => save();
    window.addEventListener("pagehide", saveNow);
    return () => {
      window.removeEventListener("pagehide", saveNow);
      saveNow();
    };
  }, []);

  const saveOnceStill = () => {
    clearTimeout(pending.current);
    pending.current = setTimeout(() => save(), STILL_MS);
  };
  // Old drafts are dropped: words that the person sees again are none.
  useEffect(() => {
    if (latest.current.text !== "") saveOnceStill();
  }, [key]);

  const write = (text: string) => {
    latest.current = { key, text };
    setDraft(latest.current);
    saveOnceStill();
  };
  return [isOther ? "" : draft.text, write];
}
