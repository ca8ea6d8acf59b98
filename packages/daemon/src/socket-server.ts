import { mkdirSync, renameSync, rmSync, statSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { clientSocketPath, socketHurdle } from "@quillmere/api-client/local-paths.ts";
import { http } from "@quillmere/auth-client/node-http.ts";
import type { BackendHandler } from "@quillmere/backend/http/handler.ts";
import { type ServeActionsOptions, serveAction } from "./actions/serve-actions.ts";

const HEALTH = "/trpc/health.ping";
const HEALTHY = JSON.stringify({ result: { data: null } });
/** The inputs of queries travel in the address. */
const MAX_HEADER_BYTES = 64 * 1024;
/** Requests that only tell news or wait for some. The daemon may stop in the midst of them. */
const ENDLESS = /^\/(?:realtime\/|wendrel\/turn$|machine\/trpc\/runtimes\.await$)/;
/** What requests get to end when the daemon stops. */
const FAREWELL_MS = 5_000;

export interface SocketServerOptions {
  socket: string;
  /** Answers procedures and streams. */
  procedures: BackendHandler;
  actions: ServeActionsOptions;
  onFault(error: unknown, where: string): void;
  platform?: NodeJS.Platform;
}

/** The daemon's socket, which only this computer's person can open. */
export class SocketServer {
  readonly #options: SocketServerOptions;
  readonly #server = http.createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) =>
    this.#take(request, response),
  );
  readonly #opened = Promise.withResolvers<void>();
  readonly #underWay = new Set<Promise<void>>();
  /** Tells our socket's file from a later one at its path. A named pipe has none. */
  #inode: number | undefined;
  #connections = 0;
  #wasUsed = false;

  constructor(options: SocketServerOptions) {
    this.#options = options;
    this.#server.on("connection", (connection) => {
      this.#wasUsed = true;
      this.#connections += 1;
      connection.once("close", () => {
        this.#connections -= 1;
      });
    });
  }

  /** From now on it tells that it works. All other requests wait for `open`. */
  async listen(): Promise<void> {
    const { socket, platform = process.platform } = this.#options;
    if (platform === "win32") return this.#listenAt(clientSocketPath(socket, platform));
    const hurdle = socketHurdle(socket, platform);
    if (hurdle) throw new Error(hurdle);
    // When a server closes, the system removes the file that it made. Under the name that clients
    // use, this could be the socket of the next daemon already.
    const made = join(dirname(socket), String(process.pid));
    mkdirSync(dirname(socket), { recursive: true, mode: 0o700 });
    rmSync(made, { force: true });
    await this.#listenAt(made);
    this.#inode = statSync(made).ino;
    // A copy that was killed leaves its socket: whoever holds the daemon's lock may replace it.
    renameSync(made, socket);
  }

  /** False once the socket was removed or is another daemon's. */
  isInPlace(): boolean {
    if (this.#inode === undefined) return true;
    return statSync(this.#options.socket, { throwIfNoEntry: false })?.ino === this.#inode;
  }

  /** Whether anybody was connected since this was asked last. */
  takeUse(): boolean {
    const wasUsed = this.#wasUsed;
    this.#wasUsed = this.#connections > 0;
    return wasUsed;
  }

  open(): void {
    this.#opened.resolve();
  }

  /** Takes nothing new and finishes what is under way; streams just end. */
  async close(): Promise<void> {
    if (this.#inode !== undefined && this.isInPlace()) {
      rmSync(this.#options.socket, { force: true });
    }
    this.#server.close();
    this.#opened.resolve();
    await Promise.race([
      Promise.allSettled(this.#underWay),
      sleep(FAREWELL_MS, undefined, { ref: false }),
    ]);
    this.#server.closeAllConnections();
  }

  async #listenAt(path: string): Promise<void> {
    const listening = Promise.withResolvers<void>();
    this.#server.once("error", listening.reject);
    // The socket is the person's own from its first moment.
    const mask = process.umask(0o177);
    try {
      this.#server.listen(path, listening.resolve);
    } finally {
      process.umask(mask);
    }
    await listening.promise;
  }

  #take(request: IncomingMessage, response: ServerResponse): void {
    const path = (request.url ?? "").split("?", 1)[0] ?? "";
    const work = this.#answer(path, request, response).catch((error: unknown) => {
      this.#options.onFault(error, path);
      response.destroy();
    });
    if (ENDLESS.test(path)) return;
    this.#underWay.add(work);
    void work.finally(() => this.#underWay.delete(work));
  }

  async #answer(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { procedures, actions } = this.#options;
    if (request.url === HEALTH) {
      // Several programs ask every few seconds, all day.
      request.resume();
      response.setHeader("content-type", "application/json").end(HEALTHY);
      return;
    }
    await this.#opened.promise;
    if (path.startsWith("/local/")) return serveAction(request, response, path, actions);
    return procedures(request, response);
  }
}
