import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { onDraftGone, readDraft, writeDraft } from "./drafts.ts";
import { useOwnDrafts } from "./drafts-owner.ts";

const STILL_MS = 250;

/** The next text, or what makes it of the latest one. */
type Edit = string | ((latest: string) => string);

/** The drafts on show, by their keys. */
const shown = new Map<string, (edit: Edit) => void>();

/**
 * A text that outlives its place on the screen, the window and the app. It is written once it has
 * been still for a moment, and at the latest when the place, its key or the page goes.
 *
 * Once a wait is over, give a function: the text may have grown meanwhile, also in another field, of
 * someone who has left this one and come back.
 *
 * A text that is forgotten stays on show and outlives nothing, until it is changed again.
 */
export function useDraft(
  place: string | undefined,
  now: () => number = Date.now,
): [text: string, write: (edit: Edit) => void, forget: () => void] {
  const own = useOwnDrafts();
  const key = place && own(place);
  const read = () => (key === undefined ? "" : readDraft(key, now()));
  const [draft, setDraft] = useState(() => ({ key, text: read() }));
  const pending = useRef<ReturnType<typeof setTimeout>>(undefined);
  const latest = useRef(draft);
  /** What this field knows to be kept in its place. */
  const kept = useRef(draft.text);

  const save = useEffectEvent(() => {
    if (pending.current === undefined) return;
    clearTimeout(pending.current);
    pending.current = undefined;
    const { key: last, text } = latest.current;
    if (last === undefined) return;
    // Once this window has sent its words, those that another one keeps there wait on.
    if (text === "" && readDraft(last, now()) !== kept.current) return;
    kept.current = text;
    writeDraft(last, text, now());
  });

  const isOther = draft.key !== key;
  useLayoutEffect(() => {
    if (!isOther) return;
    save();
    latest.current = { key, text: read() };
    kept.current = latest.current.text;
    setDraft(latest.current);
  }, [isOther, key]);

  const isGone = useRef(false);
  useEffect(() => {
    const saveNow = () => save();
    isGone.current = false;
    window.addEventListener("pagehide", saveNow);
    return () => {
      isGone.current = true;
      window.removeEventListener("pagehide", saveNow);
      saveNow();
    };
  }, []);

  const saveOnceStill = () => {
    clearTimeout(pending.current);
    pending.current = setTimeout(() => save(), STILL_MS);
    // Somebody may write there anew before long.
    if (isGone.current) save();
  };
  // Old drafts are dropped: words that the person sees again are none.
  useEffect(() => {
    if (latest.current.text !== "") saveOnceStill();
  }, [key]);

  const write = (edit: Edit) => {
    const text = typeof edit === "string" ? edit : edit(latest.current.text);
    latest.current = { key, text };
    setDraft(latest.current);
    saveOnceStill();
  };
  const writeShown = useEffectEvent(write);
  useEffect(() => {
    if (key === undefined) return undefined;
    const take = (edit: Edit) => writeShown(edit);
    shown.set(key, take);
    return () => {
      if (shown.get(key) === take) shown.delete(key);
    };
  }, [key]);

  const leaveOut = useEffectEvent((gone: string) => {
    if (latest.current.text !== gone) return;
    latest.current = { key, text: "" };
    setDraft(latest.current);
  });
  useEffect(
    () => (key === undefined ? undefined : onDraftGone(key, (gone) => leaveOut(gone))),
    [key],
  );

  const writeLatest = (edit: Edit) => {
    if (typeof edit === "string" || key === undefined) return write(edit);
    const take = shown.get(key);
    if (take) take(edit);
    else writeDraft(key, edit(readDraft(key, now())), now());
  };
  const forget = () => {
    clearTimeout(pending.current);
    pending.current = undefined;
    if (key !== undefined) writeDraft(key, "", now());
  };
  return [isOther ? "" : draft.text, writeLatest, forget];
}
