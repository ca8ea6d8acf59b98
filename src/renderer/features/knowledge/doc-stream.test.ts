import type { DocPresencePerson } from "@quillmere/schema/procedures/docs.ts";
import {
  type DocStreamView,
  desktopDocStreamConnect,
  followDocStream,
} from "@quillmere/ui/knowledge/docs/stream.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Bridge } from "../../../shared/bridge.ts";
import type { StreamFrame } from "../../../shared/channels.ts";
import { createDesktopApi } from "../../lib/procedures.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Connection {
  body: unknown;
  isOpen: boolean;
  tell(frame: StreamFrame): void;
}

const LOST: StreamFrame = { kind: "error", status: null, code: null, message: "Lost." };

/** A followed doc, whose tickets and connections are the test's. */
function follow({ refusals = 0 } = {}) {
  const connections: Connection[] = [];
  let tickets = 0;
  const bridge: Pick<Bridge, "api"> = {
    api: {
      query: async () => ({ ok: true, data: null }),
      mutate: async () => {
        tickets += 1;
        const error = { message: "Not now.", code: null };
        return tickets <= refusals
          ? { ok: false, error }
          : { ok: true, data: { ticket: `t${tickets}` } };
      },
      stream: (_, body, tell) => {
        const connection = { body, isOpen: true, tell };
        connections.push(connection);
        return () => {
          connection.isOpen = false;
        };
      },
    },
  };
  const connect = desktopDocStreamConnect(createDesktopApi(bridge), bridge.api.stream);
  const heard: unknown[] = [];
  let view: DocStreamView = { state: "connecting", people: [] };
  let revision = 3;
  const close = followDocStream({
    connect,
    entityId: "d1",
    handlers: {
      since: () => revision,
      onOp: (frame) => heard.push(frame),
      onSaved: (frame) => heard.push(frame),
      onReload: () => heard.push("reload"),
    },
    onView: (change) => {
      view = { ...view, ...change };
    },
  });
  const tell = (event: string, data: unknown) =>
    connections.at(-1)?.tell({ kind: "data", value: { event, data: JSON.stringify(data) } });
  return {
    connections,
    heard,
    close,
    tell,
    view: () => view,
    moveTo: (next: number) => {
      revision = next;
    },
  };
}

const passes = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("a dropped stream comes back once, with a new ticket and from where the text is", async () => {
  const { connections, view, moveTo, tell } = follow();
  await passes(0);
  expect([view().state, connections[0]]).toMatchObject([
    ...["connecting", { body: { ticket: "t1", since: 3 } }],
  ]);
  connections[0]?.tell({ kind: "data", value: "no event" });
  tell("presence", { people: [{ principalId: "lee", label: "Lee" }] });
  expect(view()).toMatchObject({ state: "live", people: [{ label: "Lee" }] });
  moveTo(5);
  connections[0]?.tell({ kind: "end" });
  connections[0]?.tell(LOST);
  expect(view()).toEqual({ state: "offline", people: [] });
  await passes(5_000);
  expect(connections.map(({ body }) => body)).toEqual([
    { ticket: "t1", since: 3 },
    { ticket: "t2", since: 5 },
  ]);
});

test("without a ticket it tries again after three seconds", async () => {
  const { connections, view } = follow({ refusals: 1 });
  await passes(2_900);
  expect([view().state, connections.length]).toEqual(["offline", 0]);
  await passes(200);
  expect(connections).toHaveLength(1);
});

test("a stream that opens after its reader has left is closed at once", async () => {
  const { connections, close, heard, tell } = follow();
  close();
  await passes(0);
  tell("reload", {});
  expect([connections[0]?.isOpen, heard]).toEqual([false, []]);
});

test("after “reload” nothing more is heard, and nobody connects again", async () => {
  const { connections, heard, tell } = follow();
  await passes(0);
  tell("reload", {});
  tell("saved", { version: 2, revision: 4 });
  await passes(10_000);
  expect([heard, connections.map(({ isOpen }) => isOpen)]).toEqual([["reload"], [false]]);
});

test("what cannot be read is left out, and the rest arrives", async () => {
  const { heard, tell, view } = follow();
  await passes(0);
  const op = { revision: 4, op: ["x"], principalId: "lee", clientOpId: "1" };
  tell("op", { ...op, op: "x" });
  tell("op", op);
  tell("saved", { version: 2 });
  expect(heard).toEqual([op]);
  const selection = { anchor: 1, head: 2, revision: 3 };
  const kim: DocPresencePerson = { principalId: "kim", label: "Kim", selection };
  const placeless = { principalId: "lee", label: "Lee", selection: { anchor: 1, head: 2 } };
  tell("presence", { people: [kim, { principalId: "x" }, placeless] });
  expect(view().people).toEqual([kim, { principalId: "lee", label: "Lee", selection: undefined }]);
  tell("presence", {});
  expect(view().people).toEqual([]);
});
