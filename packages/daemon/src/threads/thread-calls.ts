import type { MessagePort, Worker } from "node:worker_threads";
import { messageOf } from "@quillmere/schema/words.ts";

/** What one thread does for the other, by name. */
type Services = Readonly<Record<string, (...given: never[]) => unknown>>;

type Message =
  | { ask: number; name: string; given: never[] }
  | { answerTo: number; answer: unknown }
  /** An error's class is lost on the way, so its name goes along. */
  | { answerTo: number; failure: string; name: string };

interface Waiting {
  resolve(answer: unknown): void;
  reject(error: Error): void;
}

/**
 * Calls between two threads, both ways, over the one port between them. Bytes among what is given are
 * handed over and gone from here; all else is copied.
 */
export class ThreadCalls {
  readonly #port: MessagePort | Worker;
  readonly #waiting = new Map<number, Waiting>();
  #count = 0;
  #ended: Error | undefined;

  constructor(port: MessagePort | Worker, services: Services) {
    this.#port = port;
    port.on("message", (message: Message) => this.#take(message, services));
  }

  call<Answer>(name: string, ...given: unknown[]): Promise<Answer> {
    if (this.#ended) return Promise.reject(this.#ended);
    this.#count += 1;
    const ask = this.#count;
    const answered = new Promise<Answer>((resolve, reject) => {
      this.#waiting.set(ask, { resolve: (answer: Answer) => resolve(answer), reject });
    });
    this.#port.postMessage({ ask, name, given }, given.flatMap(handedOver));
    return answered;
  }

  /** The other thread is gone: nothing will be answered any more. */
  end(reason: Error): void {
    this.#ended = reason;
    for (const { reject } of this.#waiting.values()) reject(reason);
    this.#waiting.clear();
  }

  #take(message: Message, services: Services): void {
    if ("ask" in message) {
      void this.#serve(message, services);
      return;
    }
    const waiting = this.#waiting.get(message.answerTo);
    this.#waiting.delete(message.answerTo);
    if ("failure" in message) {
      const { failure, name } = message;
      waiting?.reject(Object.assign(new Error(failure), { name }));
    } else waiting?.resolve(message.answer);
  }

  async #serve(
    { ask, name, given }: Extract<Message, { ask: number }>,
    services: Services,
  ): Promise<void> {
    try {
      const answer = await services[name]?.(...given);
      this.#port.postMessage({ answerTo: ask, answer });
    } catch (error) {
      const kind = error instanceof Error ? error.name : "Error";
      this.#port.postMessage({ answerTo: ask, failure: messageOf(error), name: kind });
    }
  }
}

function handedOver(given: unknown): ArrayBuffer[] {
  return given instanceof Uint8Array && given.buffer instanceof ArrayBuffer ? [given.buffer] : [];
}
