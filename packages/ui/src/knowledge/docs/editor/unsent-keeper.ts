import type { UnsentEdits } from "../session.ts";
import type { UnsentPlace } from "./unsent-place.ts";

export type OpenPlace = (wanted: "left" | "free") => Promise<UnsentPlace | undefined>;

/**
 * Keeps what one open doc could not send, for the case that its window goes: until it was sent, or until
 * its person has seen that the doc refused it.
 */
export class UnsentKeeper {
  readonly #openPlace: OpenPlace;
  #own: UnsentPlace | undefined;
  #isFilled = false;
  #isClosed = false;
  #refused: UnsentPlace[] = [];

  constructor(openPlace: OpenPlace = async () => undefined) {
    this.#openPlace = openPlace;
  }

  async open(): Promise<void> {
    const place = await this.#openPlace("free");
    if (this.#isClosed) place?.leave();
    else this.#own = place;
    this.#isFilled = false;
  }

  /** Each time costs a write to the disk, also when there is nothing to keep any more. */
  keep(unsent: UnsentEdits | undefined): void {
    if (!unsent && !this.#isFilled) return;
    this.#own?.keep(unsent);
    this.#isFilled = unsent !== undefined;
  }

  /** What a window that is gone has left, one after the other. */
  nextLeft(): Promise<UnsentPlace | undefined> {
    return this.#openPlace("left");
  }

  /** The doc refused what stands there. */
  async setAside(place = this.#own): Promise<void> {
    if (!place) return;
    this.#refused.push(place);
    if (place === this.#own) await this.open();
  }

  /** Its person has seen it. */
  forgetRefused(): void {
    for (const place of this.#refused) {
      place.keep(undefined);
      place.leave();
    }
    this.#refused = [];
  }

  /** Whoever opens the doc next finds what is still there. */
  close(): void {
    this.#isClosed = true;
    for (const place of [...this.#refused, this.#own]) place?.leave();
    this.#refused = [];
    this.#own = undefined;
  }
}
