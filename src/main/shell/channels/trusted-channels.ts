import type { HostWindow, Sender, Windows } from "@quillmere/desktop-host/host.ts";
import { isFault, messageOf, sentenceOf } from "@quillmere/schema/words.ts";
import type { Channel } from "../../../shared/channels.ts";
import { complain } from "../../log.ts";

type Handler = (...args: unknown[]) => unknown;
/** The window is null when the page has none any more. */
type WindowHandler = (window: HostWindow | null, ...args: unknown[]) => unknown;

/** The one gate between the pages and the background process: only the app's main page passes. */
export class TrustedChannels {
  readonly #windows: Windows;
  readonly #isTrustedUrl: (url: string) => boolean;

  constructor(windows: Windows, isTrustedUrl: (url: string) => boolean) {
    this.#windows = windows;
    this.#isTrustedUrl = isTrustedUrl;
  }

  /** What a handler throws reaches the page as a sentence. */
  answer(channel: Channel, handler: Handler): void {
    this.answerWindow(channel, (_, ...args) => handler(...args));
  }

  /** For a handler that needs to know which window asks. */
  answerWindow(channel: Channel, handler: WindowHandler): void {
    this.#windows.answer(channel, async (from, ...args) => {
      if (!this.#isTrusted(from)) throw new Error("Refused: not the Quillmere window.");
      try {
        return await handler(from.window, ...args);
      } catch (cause) {
        throw new Error(toldSentence(channel, cause), { cause });
      }
    });
  }

  /** An action's failure is part of its answer: such a channel never rejects. */
  answerAction(channel: Channel, handler: Handler): void {
    this.answerWindowAction(channel, (_, ...args) => handler(...args));
  }

  answerWindowAction(channel: Channel, handler: WindowHandler): void {
    this.answerWindow(channel, async (window, ...args) => {
      try {
        return await handler(window, ...args);
      } catch (error) {
        return { ok: false, message: toldSentence(channel, error) };
      }
    });
  }

  /** A message without an answer. From any other page it is dropped. */
  receive(channel: Channel, handler: (window: HostWindow, ...args: unknown[]) => void): void {
    this.#windows.receive(channel, (from, ...args) => {
      if (from.window && this.#isTrusted(from)) handler(from.window, ...args);
    });
  }

  #isTrusted({ url }: Sender): boolean {
    return this.#isTrustedUrl(url);
  }
}

/** What the page is told. The words of a fault of ours are for the log. */
function toldSentence(channel: Channel, error: unknown): string {
  if (isFault(error)) complain(`${channel} failed: ${messageOf(error)}`);
  return sentenceOf(error);
}

/** Pushes each value to one window for as long as it is there. */
export function pushTo(window: HostWindow | null, channel: Channel): (value: unknown) => void {
  return (value) => {
    if (window && !window.state.destroyed) void window.send(channel, value);
  };
}
