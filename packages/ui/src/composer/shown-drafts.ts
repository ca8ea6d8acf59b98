import { onDraftGone, readDraft, writeDraft } from "./drafts.ts";

/** No letter waits longer to be written, however fast the next ones follow. */
const LONGEST_WAIT_MS = 250;

/** What was typed, or what makes the next text of the latest one. */
export type Edit = string | ((latest: string) => string);

interface Shown {
  text: string;
  /** The text is still to be written. */
  isDue: boolean;
  /** What this window knows to be written in its place. */
  kept: string;
  wait?: ReturnType<typeof setTimeout>;
  /** Each hears of a change. */
  fields: Set<() => void>;
}

/**
 * The drafts that a window shows: one text for each key, whichever fields show it and whoever changes it.
 * It is written at the latest when its last field or the page goes.
 */
export class ShownDrafts {
  readonly #shown = new Map<string, Shown>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  read(key: string): string {
    return this.#shown.get(key)?.text ?? readDraft(key, this.#now());
  }

  /** Answers what ends it. */
  show(key: string, onChange: () => void): () => void {
    const draft = this.#shown.get(key) ?? this.#begin(key);
    const save = () => this.#save(key, draft);
    const endHearing = onDraftGone(key, (gone) => {
      draft.kept = "";
      if (draft.text === gone) this.edit(key, () => "");
    });
    window.addEventListener("pagehide", save);
    draft.fields.add(onChange);
    return () => {
      endHearing();
      window.removeEventListener("pagehide", save);
      draft.fields.delete(onChange);
      if (draft.fields.size > 0) return;
      save();
      this.#shown.delete(key);
    };
  }

  edit(key: string, edit: Edit): void {
    const text = typeof edit === "string" ? edit : edit(this.read(key));
    const draft = this.#shown.get(key);
    if (!draft) {
      writeDraft(key, text, this.#now());
      return;
    }
    draft.text = text;
    draft.isDue = true;
    for (const tell of draft.fields) tell();
    // Only typing goes on. What was sent must not come back, however soon the app ends.
    if (typeof edit !== "string") this.#save(key, draft);
    else draft.wait ??= setTimeout(() => this.#save(key, draft), LONGEST_WAIT_MS);
  }

  /** The text stays on show and outlives nothing, until it is changed again. */
  forget(key: string): void {
    const draft = this.#shown.get(key);
    if (draft) draft.isDue = false;
    writeDraft(key, "", this.#now());
  }

  #begin(key: string): Shown {
    const text = this.read(key);
    // Old drafts are dropped: words that the person sees again are none.
    if (text !== "") writeDraft(key, text, this.#now());
    const draft = { text, isDue: false, kept: text, fields: new Set<() => void>() };
    this.#shown.set(key, draft);
    return draft;
  }

  #save(key: string, draft: Shown): void {
    clearTimeout(draft.wait);
    draft.wait = undefined;
    if (!draft.isDue) return;
    draft.isDue = false;
    // Once this window has sent its words, those that another one keeps there wait on.
    if (draft.text.trim() === "" && readDraft(key, this.#now()) !== draft.kept) return;
    writeDraft(key, draft.text, this.#now());
    // A full store still has the text before.
    draft.kept = readDraft(key, this.#now());
  }
}

export const shownDrafts = new ShownDrafts();
