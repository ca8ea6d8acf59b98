/*
 * Runs the stream registry against real HTTP servers on this computer and checks the frames a
 * window gets and the requests a backend sees. In most tests backend() plays scripted answers and
 * streamsTo() builds a registry whose frames land in an array. One test goes through the wired app
 * and a socket instead, to cover the channels and the life of a window. Streams run on their own
 * after a start, so the tests poll for their effects.
 */
import { mkdtempSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { text } from "node:stream/consumers";
import { clientSocketPath } from "@quillmere/api-client/local-paths.ts";
import { afterEach, expect, test, vi } from "vitest";
import { IPC, type StreamFrame } from "../../../shared/channels.ts";
import { wiredApp } from "../channels/test-services.ts";
import { ADA, TestComputer } from "../test-computer.ts";
import { StreamRegistry } from "./stream-registry.ts";

type Answer = (response: ServerResponse, request: IncomingMessage) => void;

const servers: Server[] = [];
// Some tests leave answers open, and close() alone would wait for those connections. splice(0)
// also empties the list, so no server is closed twice.
afterEach(() => {
  for (const server of servers.splice(0)) {
    server.closeAllConnections();
    server.close();
  }
});

/** A backend on this computer, and what it was asked. */
async function backend(answers: Answer[], socket?: string) {
  const asked: { request: IncomingMessage; body: string }[] = [];
  const server = createServer(async (request, response) => {
    // A request is listed once its whole body was read, and before it is answered.
    asked.push({ request, body: await text(request) });
    // Answers are used up in order until one is left, which then serves every further request.
    // With [401, 200, 401] the third request and all later ones get 401.
    (answers.length > 1 ? answers.shift() : answers[0])?.(response, request);
  });
  servers.push(server);
  await new Promise<void>((resolve) => {
    if (socket) server.listen(clientSocketPath(socket), resolve);
    else server.listen(0, "127.0.0.1", resolve);
  });
  const address = server.address();
  // The "/v1" shows how paths are joined: a request path begins with a slash and so replaces it,
  // as the expected request lines prove. On a socket the address is a string, the port becomes 0
  // and the url is of no use.
  return { asked, url: `http://127.0.0.1:${portOf(address)}/v1` };
}

function portOf(address: string | AddressInfo | null): number {
  return typeof address === "object" && address ? address.port : 0;
}

/**
 * Tries the check again every 5 ms until it no longer throws, for at most 100 seconds.
 */
function until(check: () => void): Promise<void> {
  return vi.waitFor(check, { timeout: 100_000, interval: 5 });
}

/** A window's streams to a hosted backend, signed in. */
function streamsTo(
  url: string,
  tokens: (string | null)[] = ["token"],
  hear: (frame: StreamFrame) => Promise<void> = async () => {},
) {
  const computer = new TestComputer();
  computer.signIn(ADA);
  const { controller } = computer.start();
  const frames: StreamFrame[] = [];
  const registry = new StreamRegistry({
    state: () => controller.getState(),
    target: () => ({
      kind: "hosted",
      url,
      workspace: "org_1",
      // The first token answers a normal ask and the second a forced refresh. With the default
      // list a refresh finds nothing and gives null.
      token: async (forceRefresh) => tokens[forceRefresh ? 1 : 0] ?? null,
    }),
    // The frame is recorded before hear() is awaited by anyone, so a test can see a frame that the
    // window has not yet finished hearing.
    push: (_, frame) => {
      frames.push(frame);
      return hear(frame);
    },
  });
  const last = async (path: string, body?: unknown) => {
    // Empties the array in place, because the test holds the same one. The id "s" can be used
    // again since the stream before it has ended.
    frames.length = 0;
    registry.start("s", path, body);
    // With no frame yet the kind counts as "data", so the wait goes on until a final frame comes.
    await until(() => expect(frames.at(-1)?.kind ?? "data").not.toBe("data"));
    return frames.at(-1);
  };
  return { frames, registry, last };
}

const refuseWith =
  (status: number, body = ""): Answer =>
  (response) => {
    response.writeHead(status).end(body);
  };

test("a turn streams its lines and ends once", async () => {
  const { asked, url } = await backend([
    (response) => {
      // The line that is not JSON gives no frame, and the last object is split over two writes, so
      // it has to be put together again.
      response.write('{"a":1}\nno json\n{"b"');
      response.end(":2}");
    },
  ]);
  const { frames, last } = streamsTo(url);
  await last("/wendrel/turn", { question: "Why?" });
  expect(frames).toEqual([
    { kind: "data", value: { a: 1 } },
    { kind: "data", value: { b: 2 } },
    { kind: "end" },
  ]);
  const [{ request, body } = { request: undefined, body: "" }] = asked;
  expect(`${request?.method} ${request?.url} ${body}`).toBe(
    'POST /wendrel/turn {"question":"Why?"}',
  );
  expect(request?.headers).toMatchObject({
    authorization: "Bearer token",
    "x-quillmere-workspace": "org_1",
    "x-quillmere-client": expect.stringMatching(/^cli\//),
  });
});

test("a service that talks on waits until the window has heard it", async () => {
  const heard = Promise.withResolvers<void>();
  let talk = (_line: string): void => {};
  // This answer is never ended. The test keeps the writer in talk to send more later, and must
  // cancel the stream itself.
  const talkOn: Answer = (response) => {
    talk = (line) => void response.write(line);
    talk("1\n");
  };
  const { url } = await backend([talkOn, refuseWith(200, "3\n")]);
  const isFirst = (frame: StreamFrame) => frame.kind === "data" && frame.value === 1;
  const { frames, registry, last } = streamsTo(url, ["token"], async (frame) => {
    if (isFirst(frame)) await heard.promise;
  });
  registry.start("slow", "/wendrel/turn", undefined);
  await until(() => expect(frames).toHaveLength(1));
  // The first frame is still unheard, so this line must stay unread. The next stream runs through
  // in the meantime, which shows that waiting holds up one stream and not the whole window.
  talk("2\n");
  await last("/wendrel/turn");
  expect(frames).toEqual([{ kind: "data", value: 3 }, { kind: "end" }]);
  // Once the first frame is heard the reader goes on, and the second line arrives.
  heard.resolve();
  await until(() => expect(frames).toContainEqual({ kind: "data", value: 2 }));
  registry.cancelAll();
});

test("a stale token is refreshed once", async () => {
  // The first turn uses up 401 and 200: refused with the stale token, accepted with the fresh one.
  // The second meets 401 twice and gives up, so there are four requests and no third try.
  const { asked, url } = await backend([refuseWith(401), refuseWith(200, "1\n"), refuseWith(401)]);
  const { last } = streamsTo(url, ["stale", "fresh"]);
  expect(await last("/wendrel/turn")).toEqual({ kind: "end" });
  expect(await last("/wendrel/turn")).toMatchObject({ kind: "error", code: "UNAUTHORIZED" });
  expect(asked.map(({ request }) => request.headers.authorization)).toEqual([
    "Bearer stale",
    "Bearer fresh",
    "Bearer stale",
    "Bearer fresh",
  ]);
});

const TURN = "/wendrel/turn";
const DOC = "/realtime/doc-stream";
const SESSION = "/realtime/stream";
/**
 * Holds "&" and "=", so a ticket put into the address without encoding would add a parameter of
 * its own.
 */
const ticket = "t&only=all";
const notDone = "That did not work. Try again.";

// A turn's message comes from the body: the error when it is text, else the message, else a
// general sentence. Live events don't quote the body. 409 has no code of its own and gives null,
// while 502 falls under the rule for 500 and above.
test.each([
  { path: TURN, status: 409, body: '{"error":"Busy."}', code: null, message: "Busy." },
  {
    path: TURN,
    status: 404,
    body: '{"error":1,"message":"No."}',
    code: "NOT_FOUND",
    message: "No.",
  },
  { path: TURN, status: 502, body: "<html>", code: "INTERNAL_SERVER_ERROR", message: notDone },
  { path: DOC, status: 401, body: ticket, code: "UNAUTHORIZED", message: /refused\. Reconnecting/ },
  { path: DOC, status: 429, body: ticket, code: "TOO_MANY_REQUESTS", message: /is not available/ },
])("$path answered with $status", async ({ path, status, body, code, message }) => {
  const { url } = await backend([refuseWith(status, body)]);
  // The revision is there for the doc stream, which would otherwise be refused before any request
  // was sent.
  const last = await streamsTo(url).last(path, { ticket, since: 0 });
  expect(last).toEqual({ kind: "error", status, code, message: expect.stringMatching(message) });
});

// Each row just misses what is accepted: a slash too many, an empty ticket, 513 characters where
// 512 are allowed, and a revision sent as text, which is not converted.
test.each([
  { path: "/realtime/stream/", body: { ticket }, message: "Not a stream this app opens." },
  { path: SESSION, body: { ticket: "" }, message: "A session stream needs a ticket." },
  { path: SESSION, body: { ticket: "a".repeat(513) }, message: "A session stream needs a ticket." },
  {
    path: DOC,
    body: { ticket, since: "3" },
    message: "A doc stream needs a ticket and a revision.",
  },
])("$path is refused: $message", async ({ path, body, message }) => {
  const { asked, url } = await backend([refuseWith(200)]);
  const last = await streamsTo(url).last(path, body);
  expect(last).toEqual({ kind: "error", status: 400, code: "BAD_REQUEST", message });
  // The refusal comes from the app itself, so the backend must not have been asked.
  expect(asked).toEqual([]);
});

test("a ticket alone opens live events, and nothing else gets into the address", async () => {
  const { asked, url } = await backend([refuseWith(200, "event: edit\ndata: 1\n\n")]);
  const { frames, last } = streamsTo(url);
  // The extra field "only" must be dropped; the address below has nothing but the ticket and the
  // revision.
  await last(DOC, { ticket, since: 0, only: "x" });
  expect(frames[0]).toEqual({ kind: "data", value: { event: "edit", data: "1" } });
  await last(SESSION, { ticket });
  expect(asked.map(({ request }) => request.url)).toEqual([
    "/realtime/doc-stream?ticket=t%26only%3Dall&since=0",
    "/realtime/stream?ticket=t%26only%3Dall&only=activity",
  ]);
  // The target does offer a token here, but live events are admitted by their ticket and must not
  // send it.
  expect(asked[0]?.request.headers.authorization).toBeUndefined();
});

test("a broken connection is one error", async () => {
  const { url } = await backend([
    (response) => {
      response.write('{"a":1}\n');
      // Waits a turn so that the written line can leave before the connection breaks. The window
      // then gets two frames, the data and one error.
      setImmediate(() => response.destroy());
    },
  ]);
  const { frames, last } = streamsTo(url);
  const lost = {
    status: null,
    code: null,
    message: "Could not reach Quillmere. Try again in a moment.",
  };
  expect(await last(TURN)).toEqual({ kind: "error", ...lost });
  expect(frames).toHaveLength(2);
  // Nothing is expected to listen on this port, so the connection fails before any answer and
  // gives the same error as one that broke off.
  expect(await streamsTo("http://127.0.0.1:1").last(TURN)).toEqual({ kind: "error", ...lost });
  expect(await streamsTo(url, []).last(TURN)).toMatchObject({
    status: 401,
    message: "Sign in to use this workspace.",
  });
});

test("a cancelled stream says nothing more, and its connection closes", async () => {
  const closed = vi.fn();
  const { url } = await backend([
    (response) => {
      response.on("close", closed);
      response.write("1\n");
    },
  ]);
  const { frames, registry } = streamsTo(url);
  registry.start("s", TURN, {});
  // The id is still open, so this second start is ignored. Otherwise the backend would see two
  // connections close.
  registry.start("s", TURN, {});
  await until(() => expect(frames).toHaveLength(1));
  registry.cancel("s");
  registry.cancel("unknown");
  await until(() => expect(closed).toHaveBeenCalledTimes(1));
  // The close was seen by the server, and still no final frame followed the one data frame.
  expect(frames).toHaveLength(1);
});

test("a page streams from the Local daemon until it is loaded anew or its window closes", async () => {
  // The prefix is short because a Unix socket path may hold only about a hundred characters.
  const folder = mkdtempSync(`${tmpdir()}/qm-s-`);
  const closed = vi.fn();
  const { asked } = await backend(
    [
      (response) => {
        response.on("close", closed);
        response.write("1\n");
      },
    ],
    `${folder}/s`,
  );
  const computer = new TestComputer();
  computer.facts.localAvailable = true;
  const env = { HOME: folder, QUILLMERE_LOCAL_SOCKET: `${folder}/s` };
  const { host, window } = wiredApp({ env }, computer);
  // A message from a page at another address must start nothing; an accepted one would add a third
  // frame to the two expected below.
  host.windows.post({ window, url: "https://evil.example" }, IPC.apiStreamStart, "x", TURN);
  window.post(IPC.apiStreamStart, "a", TURN, {});
  window.post(IPC.apiStreamStart, "b", TURN, {});
  await until(() => expect(window.sent).toHaveLength(2));
  expect(window.sent).toContainEqual({
    channel: IPC.apiStreamFrame,
    args: ["a", { kind: "data", value: 1 }],
  });
  expect(asked[0]?.request.headers).toMatchObject({
    host: "quillmere.localhost",
    authorization: expect.stringMatching(/^Bearer [0-9a-f]{64}$/),
  });
  // Loading anew closes both connections without a final frame, so the count stays at two. The
  // next start shows that the window can stream again afterwards.
  window.load();
  await until(() => expect(closed).toHaveBeenCalledTimes(2));
  expect(window.sent).toHaveLength(2);
  window.post(IPC.apiStreamStart, "c", TURN, {});
  await until(() => expect(window.sent).toHaveLength(3));
  window.close();
  await until(() => expect(closed).toHaveBeenCalledTimes(3));
});

test("a window that is signed out opens no stream", () => {
  const { controller } = new TestComputer().start();
  const frames: StreamFrame[] = [];
  const registry = new StreamRegistry({
    state: () => controller.getState(),
    // start() catches what target throws and turns it into a frame with a null status, so a call
    // here would show up in the comparison at the end.
    target: () => expect.unreachable("A stream was opened."),
    push: async (_, frame) => void frames.push(frame),
  });
  // The refusal is pushed before start() returns, so nothing has to be awaited.
  registry.start("a", TURN, {});
  const message = "Sign in to use this workspace.";
  expect(frames).toEqual([{ kind: "error", status: 401, code: "UNAUTHORIZED", message }]);
});
