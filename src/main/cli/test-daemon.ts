import { mkdirSync } from "node:fs";
import { createServer } from "node:http";
import { dirname } from "node:path";
import { json } from "node:stream/consumers";
import { ensureDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { clientSocketPath, localPaths } from "@quillmere/api-client/local-paths.ts";
import { TestHome } from "./test-home.ts";

type Answer = (body: Record<string, unknown>) => unknown;

/** What the daemon answers in place of a result. */
export class Refusal extends Error {
  readonly code: string;

  constructor(code: string, message = "No.") {
    super(message);
    this.code = code;
  }
}

/**
 * For tests: a daemon at the socket of a computer of its own, whose team and integrations actions are
 * made up.
 */
export class TestDaemon {
  readonly #home = new TestHome();
  readonly env = this.#home.env;
  /** What was asked, as "join" or, of a team, "join org_crew"; with the body. */
  readonly asked: { action: string; body: Record<string, unknown> }[] = [];
  /** By the action's name. One that is missing is refused. */
  answers: Record<string, Answer> = {};
  readonly #server = createServer(async (request, response) => {
    const name = request.url?.split("/").at(-1) ?? "";
    const body = Object(await json(request));
    const team = request.headers["x-quillmere-workspace"];
    this.asked.push({ action: team ? `${name} ${team}` : name, body });
    response.end(JSON.stringify(await this.#answer(name, body)));
  });

  static async start(): Promise<TestDaemon> {
    const daemon = new TestDaemon();
    const { socket } = localPaths(daemon.env);
    mkdirSync(dirname(socket), { recursive: true });
    ensureDeviceConfig("laptop", daemon.env);
    await new Promise<void>((resolve) => daemon.#server.listen(clientSocketPath(socket), resolve));
    return daemon;
  }

  /** The actions asked for since the last look. */
  takeAsked(): string[] {
    return this.asked.splice(0).map(({ action }) => action);
  }

  async stop(): Promise<void> {
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
    this.#home.remove();
  }

  async #answer(name: string, body: Record<string, unknown>): Promise<object> {
    try {
      const answer = this.answers[name];
      if (!answer) throw new Refusal("not_found", `This daemon does not know ${name}.`);
      return { result: (await answer(body)) ?? null };
    } catch (error) {
      const { code = "internal", message } = Object(error);
      return { error: { code, message } };
    }
  }
}
