import { once } from "node:events";
import { connect, type Socket } from "node:net";
import type { Off } from "../host.ts";
import { Listeners } from "../listeners.ts";
import { type BusMessage, MessageReader, writeMessage } from "./bus-messages.ts";

/** One program's line to the message bus. */
export class BusConnection {
  readonly #socket: Socket;
  readonly #reader = new MessageReader();
  readonly #listeners = new Listeners<[BusMessage]>();
  #sent = 0;

  /** Fails when nobody listens there, or when the bus belongs to somebody else. */
  static async open(path: string, signal: AbortSignal): Promise<BusConnection> {
    const socket = connect(path);
    try {
      await once(socket, "connect", { signal });
      // The bus knows from the system who we are, and only wants to hear the same from us.
      const account = Buffer.from(String(process.getuid?.() ?? "")).toString("hex");
      socket.write(`\0AUTH EXTERNAL ${account}\r\n`);
      const [answer] = await once(socket, "data", { signal });
      if (!String(answer).startsWith("OK ")) throw new Error(`The bus refuses: ${answer}`);
      socket.write("BEGIN\r\n");
      return new BusConnection(socket);
    } catch (error) {
      socket.destroy();
      throw error;
    }
  }

  private constructor(socket: Socket) {
    this.#socket = socket;
    socket.on("data", (piece: Buffer) => {
      for (const message of this.#reader.take(piece)) this.#listeners.tell(message);
    });
    // It ends with the person's session: nobody is left to hear of it.
    socket.on("error", () => {});
  }

  get isOpen(): boolean {
    return this.#socket.writable;
  }

  onMessage(listener: (message: BusMessage) => void): Off {
    return this.#listeners.add(listener);
  }

  onEnd(listener: () => void): void {
    this.#socket.on("close", listener);
  }

  /** Answers the message's number. Once the bus has ended, nothing happens. */
  send(message: Partial<BusMessage>): number {
    this.#sent += 1;
    const bytes = writeMessage({ ...message, number: this.#sent });
    if (this.isOpen) this.#socket.write(bytes);
    return this.#sent;
  }

  close(): void {
    this.#socket.destroy();
  }
}
