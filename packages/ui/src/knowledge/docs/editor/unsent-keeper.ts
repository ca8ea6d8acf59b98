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
  #refused: UnsentPlace[] = [];

  constructor(openPlace: OpenPlace = async () => undefined) {
    this.#openPlace = openPlace;
  }

  async open(): Promise<void> {
    this.#own = await this.#openPlace("free");
  }

  keep(unsent: UnsentEdits | undefined): void {
    this.#own?.keep(unsent);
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
    for (const place of [...this.#refused, this.#own]) place?.leave();
    this.#refused = [];
    this.#own = undefined;
  }
}
