import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { Directory } from "./directory.ts";
import { Faults } from "./faults.ts";
import { Issuer } from "./issuer.ts";
import { answerProcedures } from "./procedures.ts";
import { UsageEndpoint } from "./usage-endpoint.ts";

/** Long questions travel in the address. */
const MAX_HEADER_BYTES = 65_536;

/** A hosted service on this computer, with its sign-in. Ask it to misbehave through `faults`. */
export class HostedService {
  readonly directory: Directory;
  readonly issuer: Issuer;
  readonly faults = new Faults();
  readonly usage = new UsageEndpoint();
  /** Set on every answer, such as the verdict on a client's version. */
  readonly answerHeaders = new Map<string, string>();
  /** Its address, which is also the issuer's. */
  url = "";
  readonly #server: Server;

  private constructor(now: () => number) {
    this.directory = new Directory(now);
    this.issuer = new Issuer(() => this.url, this.directory, now);
    this.#server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
      this.#serve(request, response).catch(() => response.destroy());
    });
  }

  /** Port 0 takes any free one. */
  static async start({ port = 0, now = Date.now } = {}): Promise<HostedService> {
    const service = new HostedService(now);
    await service.listen(port);
    return service;
  }

  async listen(port: number): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once("error", reject);
      this.#server.listen(port, "127.0.0.1", resolve);
    });
    const address = this.#server.address();
    if (address && typeof address === "object") this.url = `http://127.0.0.1:${address.port}`;
  }

  /** Nobody reaches it any more, until it listens again on its old port. */
  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections();
    await closed;
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const request = await webRequest(incoming, this.url);
    const response = await this.faults.spoil(request.url, () => this.#answer(request));
    if (!response) {
      outgoing.destroy();
      return;
    }
    outgoing.writeHead(response.status, [
      ...[...response.headers].flat(),
      ...[...this.answerHeaders].flat(),
    ]);
    for await (const chunk of response.body ?? []) outgoing.write(chunk);
    outgoing.end();
  }

  async #answer(request: Request): Promise<Response> {
    return (
      (await this.issuer.answer(request)) ??
      (await this.usage.answer(request)) ??
      (await answerProcedures(request, this)) ??
      new Response(null, { status: 404 })
    );
  }
}

async function webRequest(incoming: IncomingMessage, origin: string): Promise<Request> {
  const headers = new Headers();
  for (const [name, values] of Object.entries(incoming.headersDistinct)) {
    for (const value of values ?? []) headers.append(name, value);
  }
  const hasBody = incoming.method !== "GET" && incoming.method !== "HEAD";
  return new Request(new URL(incoming.url ?? "/", origin), {
    method: incoming.method,
    headers,
    ...(hasBody && { body: await buffer(incoming) }),
  });
}
