import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { clientSocketPath } from "@quillmere/api-client/local-paths.ts";
import { procedureCalls } from "@quillmere/api-client/protocol.ts";
import { removeTestFolder } from "@quillmere/computer/test-folder.ts";
import type { Contract } from "@quillmere/schema/procedures/contract.ts";
import type { DocDetail } from "@quillmere/schema/procedures/docs.ts";
import { desktopDocsApi } from "@quillmere/ui/knowledge/docs/api.ts";
import { DocEngine } from "@quillmere/ui/knowledge/docs/editor/doc-engine.ts";
import type { UnsentPlace } from "@quillmere/ui/knowledge/docs/editor/unsent-place.ts";
import type { UnsentEdits } from "@quillmere/ui/knowledge/docs/session.ts";
import { desktopDocStreamConnect } from "@quillmere/ui/knowledge/docs/stream.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type ScriptRun, startScript } from "./processes.ts";

/** Serves one workspace of two people; a bearer is a person's place in the list. */
const SERVER = `
  import { createServer } from "node:http";
  import { Backend } from "@quillmere/backend/backend.ts";
  import { createBackendHandler } from "@quillmere/backend/http/handler.ts";
  import { serveHere } from "@quillmere/backend/test-backend.ts";
  const { file, socket, workspace } = JSON.parse(process.env.SETUP);
  const backend = new Backend({ ports: { clock: Date.now }, serve: serveHere });
  const admit = async ({ bearer }) =>
    ({ file, workspace, caller: { ...workspace.members[bearer], isAdmin: true } });
  const handler = createBackendHandler(backend, { admit, onFault: console.error });
  createServer(handler).listen(socket);
`;

const PEOPLE = ["Dana", "Lee"].map((name) => ({ principalId: randomUUID(), name }));
const folder = mkdtempSync(join(tmpdir(), "quillmere-docs-"));
const workspace = {
  tenantId: randomUUID(),
  workspaceId: randomUUID(),
  side: "local",
  name: null,
  members: PEOPLE,
};

/** A backend in a process of its own, so that it can be killed at any moment. Its address stays. */
class Server {
  readonly #socket = clientSocketPath(join(folder, "socket"));
  readonly #front = createServer((client) => {
    pipeline(client, connect(this.#socket), client, () => undefined);
  });
  #run: ScriptRun | undefined;

  get url(): string {
    return `http://127.0.0.1:${Object(this.#front.address()).port}`;
  }

  async start(): Promise<void> {
    if (!this.#front.listening) await once(this.#front.listen(0, "127.0.0.1"), "listening");
    await this.#run?.output.catch(() => undefined); // one that was killed may still be there
    rmSync(this.#socket, { force: true });
    const setup = { file: join(folder, "store.db"), socket: this.#socket, workspace };
    const env = { PATH: process.env.PATH ?? "", SETUP: JSON.stringify(setup) };
    this.#run = startScript(SERVER, env);
    while (!(await fetch(`${this.url}/trpc/health.ping`).catch(() => undefined))?.ok) {
      await sleep(20);
    }
  }

  kill(): void {
    this.#run?.child.kill("SIGKILL");
  }

  close(): void {
    this.kill();
    this.#front.close();
  }
}

const server = new Server();
beforeAll(() => server.start());
afterAll(() => {
  server.close();
  removeTestFolder(folder);
});

/** Numbers from 0 to 1 that only depend on the seed. */
function chance(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** A window's way to the server: slow, and now and then an answer is lost. A closed window hears nothing. */
function wayOf(person: number, random: () => number, isRough: () => boolean, isOpen = () => true) {
  const send: typeof fetch = async (input, init) => {
    if (!isOpen()) return new Promise(() => undefined);
    const headers = new Headers(init?.headers);
    headers.set("authorization", `Bearer ${person}`);
    if (isRough()) await sleep(random() * 20);
    const answer = await fetch(input, { ...init, headers });
    if (isRough() && random() < 0.15) throw new TypeError("fetch failed");
    return isOpen() ? answer : new Promise(() => undefined);
  };
  const calls = procedureCalls<Contract>(server.url, send);
  const connect = desktopDocStreamConnect(calls, (path, { ticket, since }, onFrame) => {
    const gone = new AbortController();
    const isShort = isRough() && random() < 0.5;
    const cut = isShort && setTimeout(() => gone.abort(), random() * 300);
    const read = async () => {
      const url = `${server.url}${path}?ticket=${ticket}&since=${since}`;
      const { body, ok } = await fetch(url, { signal: gone.signal });
      let text = "";
      for await (const chunk of ok && body ? body.pipeThrough(new TextDecoderStream()) : []) {
        const events = (text + chunk).split("\n\n");
        text = events.pop() ?? "";
        for (const event of events) {
          const [, name, data] = /^event: (.*)\ndata: (.*)$/.exec(event) ?? [];
          if (name && isOpen()) onFrame({ kind: "data", value: { event: name, data } });
        }
      }
    };
    read()
      .catch(() => undefined)
      .finally(() => {
        if (cut) clearTimeout(cut);
        if (isOpen()) onFrame({ kind: "end" });
      });
    return () => gone.abort();
  });
  const codeOf = (error: unknown) => Object(Object(error).data).code ?? null;
  return { api: desktopDocsApi(calls, codeOf), calls, connect };
}

/** What a person's windows leave on their computer. */
class Computer {
  readonly #places: { unsent?: UnsentEdits; window?: object }[] = [];

  /** No two windows have one place, and a window that is gone has none. */
  open(wanted: "left" | "free", window: object): UnsentPlace | undefined {
    const isLeft = wanted === "left";
    const known = this.#places.find((one) => !one.window && (one.unsent !== undefined) === isLeft);
    const place = known ?? { window };
    if (!known && isLeft) return undefined;
    if (!known) this.#places.push(place);
    place.window = window;
    return {
      read: () => place.unsent,
      keep: (unsent) => {
        if (place.window === window) place.unsent = structuredClone(unsent);
      },
      leave: () => {
        if (place.window === window) place.window = undefined;
      },
    };
  }

  close(window: object): void {
    for (const place of this.#places) if (place.window === window) place.window = undefined;
  }
}

const START = "The tide comes in twice a day.\n".repeat(8);

test.each([1, 2])(
  "whatever happens on the way, everybody ends with one text that has every word once (seed %i)",
  async (seed) => {
    const random = chance(seed * 7919);
    let isRough = false;
    const { calls } = wayOf(0, random, () => false);
    const { entityId } = await calls.mutate("docs.create", { title: `Tides ${seed}` });
    await calls.mutate("docs.edit", { entityId, revision: 0, op: [START], clientOpId: "begin" });

    /** Waits while the server is down. */
    const read = async (): Promise<DocDetail> => {
      const detail = await calls.query("docs.detail", { entityId }).catch(() => sleep(20));
      return detail ?? read();
    };

    const left: Promise<void>[] = [];
    const computers = PEOPLE.map(() => new Computer());
    const open = async (person: number) => {
      let isOpen = true;
      const window = {};
      const engine = new DocEngine({
        ...wayOf(
          person,
          random,
          () => isRough,
          () => isOpen,
        ),
        initial: await read(),
        me: PEOPLE[person]?.principalId ?? "",
        openPlace: async (wanted) => (isOpen ? computers[person]?.open(wanted, window) : undefined),
        retryMs: { edit: 10, dropped: 30, ticket: 30 },
      });
      engine.start();
      const close = () => {
        engine.hide();
        isOpen = false;
        computers[person]?.close(window);
        return open(person);
      };
      const leave = () => {
        left.push(engine.stop());
        return open(person);
      };
      return { engine, close, leave };
    };
    // Lee has it open in two windows.
    const writers = await Promise.all([0, 1, 1].map(open));
    const words: string[] = [];
    isRough = true;

    const write = async (writer: number) => {
      for (let turn = 0; turn < 60; turn++) {
        const window = writers[writer];
        if (!window) return;
        const { engine } = window;
        const { text } = engine.getSnapshot();
        const at = Math.floor(random() * (text.length + 1));
        const word = `<${writer}.${turn}>`;
        const gone = random() < 0.3 ? (/^[a-z ]{1,9}/.exec(text.slice(at))?.[0].length ?? 0) : 0;
        // Never in the middle of somebody's word.
        if (!/<[^>]*$/.test(text.slice(0, at))) {
          const caret = at + word.length;
          engine.changed(text.slice(0, at) + word + text.slice(at + gone), {
            anchor: caret,
            head: caret,
          });
          words.push(word);
          if (random() < 0.1) {
            engine.step("back");
            do await sleep(random() * 30);
            while (engine.getSnapshot().isReadOnly);
            engine.step("forth");
          }
        }
        await sleep(random() * 25);
        // With whatever was on its way.
        const end = random();
        if (end < 0.03) writers[writer] = await window.close();
        else if (end < 0.06) writers[writer] = await window.leave();
      }
    };
    const kills = async () => {
      for (let times = 0; times < 2; times++) {
        await sleep(300 + random() * 500);
        server.kill();
        await server.start();
      }
    };
    await Promise.all([...writers.map((_, writer) => write(writer)), kills()]);
    isRough = false;

    const outcome = async () => {
      const { body } = await read();
      const views = writers.map(({ engine }) => engine.getSnapshot());
      return {
        lost: words.filter((word) => body.split(word).length !== 2),
        others: views.filter(({ text }) => text !== body).length,
        troubled: views.filter(({ stale, review }) => stale || review).length,
      };
    };
    await expect.poll(outcome).toEqual({ lost: [], others: 0, troubled: 0 });
    await Promise.all([...left, ...writers.map(({ engine }) => engine.stop())]);
  },
);

test("two who type at one place at once keep their words whole", async () => {
  const random = chance(7);
  const { calls } = wayOf(0, random, () => false);
  const { entityId } = await calls.mutate("docs.create", { title: "One place" });
  const op = ["\n".repeat(5)];
  await calls.mutate("docs.edit", { entityId, revision: 0, op, clientOpId: "begin" });
  const initial = await calls.query("docs.detail", { entityId });
  const writers = PEOPLE.map(({ principalId: me }, person) => {
    const way = wayOf(person, random, () => true);
    return new DocEngine({ ...way, initial, me, retryMs: { edit: 10, dropped: 30, ticket: 30 } });
  });
  for (const engine of writers) engine.start();
  const views = () => writers.map((engine) => engine.getSnapshot());

  const type = async (engine: DocEngine, word: string) => {
    for (const letter of word) {
      const { text, selection } = engine.getSnapshot();
      const caret = selection.head + 1;
      const next = text.slice(0, selection.head) + letter + text.slice(selection.head);
      engine.changed(next, { anchor: caret, head: caret });
      await sleep(random() * 20);
    }
  };
  for (let line = 0; line < 5; line++) {
    const at = views()[0]?.text.search(/^$/m) ?? 0;
    for (const engine of writers) engine.reportSelection({ anchor: at, head: at });
    await expect.poll(() => views().every(({ carets }) => carets[0]?.head === at)).toBe(true);
    await Promise.all(
      writers.map((engine, person) => type(engine, ["harbour", "MORNING"][person] ?? "")),
    );
    const isWhole = ({ text }: { text: string }) =>
      /^(harbourMORNING|MORNINGharbour)$/.test(text.split("\n")[line] ?? "");
    await expect
      .poll(() => views().map((view) => isWhole(view) || view.text))
      .toEqual([true, true]);
  }
  await Promise.all(writers.map((engine) => engine.stop()));
});
