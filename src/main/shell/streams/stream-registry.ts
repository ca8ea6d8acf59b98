/*
 * Opens, tracks and ends the streams of a window by id. A start is checked first for a free id,
 * then the path, the shell's state and the target, and a failure after the id check is told as one
 * error frame without a request. After that the stream runs by itself until it ends or is
 * cancelled.
 */
import { clientHeaderValue } from "@quillmere/api-client/client-identity.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";
import { isStreamPath, type StreamFrame } from "../../../shared/channels.ts";
import type { ShellState } from "../../../shared/shell-state.ts";
import { notReadySentence } from "../not-ready.ts";
import { streamTurn } from "./assistant-turn.ts";
import { streamLiveEvents } from "./live-events.ts";
import { refused, type StreamOptions, unreachable } from "./stream-request.ts";
import type { StreamTarget } from "./stream-target.ts";

interface StreamRegistryOptions {
  state: () => ShellState;
  /** Throws a sentence when there is nowhere to stream from. */
  target: (state: ShellState) => StreamTarget;
  /** Settles once the window had time to hear it. */
  push: (id: string, frame: StreamFrame) => Promise<void>;
}

/** The open streams of one window. Each ends with one final frame, unless the window ends it. */
export class StreamRegistry {
  readonly #options: StreamRegistryOptions;
  readonly #open = new Map<string, AbortController>();

  constructor(options: StreamRegistryOptions) {
    this.#options = options;
  }

  start(id: unknown, path: unknown, body: unknown): void {
    // An id that is still open is passed over without a frame, since an error under it would look
    // like the end of the running stream.
    if (typeof id !== "string" || id === "" || this.#open.has(id)) return;
    // Holds the promise of the latest push. isHeard reads it anew at each call, so the reader
    // waits for the frame it has just caused.
    let heard = Promise.resolve();
    const push = (frame: StreamFrame) => {
      heard = this.#options.push(id, frame);
    };
    if (!isStreamPath(path)) {
      push(refused({ statusCode: 400 }, "Not a stream this app opens."));
      return;
    }
    const state = this.#options.state();
    if (!state.ready) {
      push(refused({ statusCode: 401 }, notReadySentence(state.backend)));
      return;
    }
    let target: StreamTarget;
    try {
      target = this.#options.target(state);
    } catch (error) {
      push({ kind: "error", status: null, code: null, message: sentenceOf(error) });
      return;
    }
    const cancel = new AbortController();
    this.#open.set(id, cancel);
    const { signal } = cancel;
    // An abort makes the running request fail, and that failure comes back as a final frame. This
    // check keeps it from the window.
    const tell = (frame: StreamFrame) => {
      if (!signal.aborted) push(frame);
    };
    const onData = (value: unknown) => tell({ kind: "data", value });
    const clientHeader = clientHeaderValue();
    const isHeard = () => heard;
    void run({ target, path, body, clientHeader, signal, onData, isHeard }).then((frame) => {
      // After a cancel the same id may be started again before the old run settles. Comparing the
      // controllers keeps the old run from removing the new entry.
      if (this.#open.get(id) === cancel) this.#open.delete(id);
      tell(frame);
    });
  }

  cancel(id: unknown): void {
    if (typeof id !== "string") return;
    this.#open.get(id)?.abort();
    this.#open.delete(id);
  }

  cancelAll(): void {
    for (const id of [...this.#open.keys()]) this.cancel(id);
  }
}

/** Never rejects: whatever breaks off is a final frame as well. */
async function run(options: StreamOptions): Promise<StreamFrame> {
  const stream = options.path === "/wendrel/turn" ? streamTurn : streamLiveEvents;
  return stream(options).catch(unreachable);
}
