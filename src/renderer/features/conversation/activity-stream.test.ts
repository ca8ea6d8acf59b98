import type { ActivityView } from "@quillmere/schema/activity.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { StreamFrame } from "../../../shared/channels.ts";
import { connectActivity } from "./activity-stream.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const thinking = { state: "thinking", since: "2026-01-01T10:00:00.000Z", source: "runtime" };
const frame = (data: object, event = "activity"): StreamFrame => ({
  kind: "data",
  value: { event, data: JSON.stringify(data) },
});

function follow() {
  const tickets: PromiseWithResolvers<{ ticket: string }>[] = [];
  const streams: { body: unknown; send: (frame: StreamFrame) => void; isStopped: boolean }[] = [];
  const states: (string | undefined)[] = [];
  const mutate = () => {
    const ticket = Promise.withResolvers<{ ticket: string }>();
    tickets.push(ticket);
    return ticket.promise;
  };
  const stop = connectActivity(
    {
      api: { mutate },
      sessionId: "s",
      stream(_, body, send) {
        const stream = { body, send, isStopped: false };
        streams.push(stream);
        return () => {
          stream.isStopped = true;
        };
      },
    },
    (view: ActivityView) => states.push(view.status?.state),
  );
  return { tickets, streams, states, stop };
}

test("a stream that ends empties the view and comes back with a ticket of its own", async () => {
  const { tickets, streams, states, stop } = follow();
  tickets[0]?.resolve({ ticket: "one" });
  await vi.advanceTimersByTimeAsync(0);
  streams[0]?.send(frame({ status: thinking }));
  streams[0]?.send(frame({ status: thinking }, "other"));
  streams[0]?.send(frame({ status: "?" }));
  streams[0]?.send({ kind: "end" });
  expect(states).toEqual(["thinking", undefined]);
  await vi.advanceTimersByTimeAsync(2_000);
  tickets[1]?.resolve({ ticket: "two" });
  await vi.advanceTimersByTimeAsync(0);
  expect(streams.map(({ body }) => body)).toEqual([{ ticket: "one" }, { ticket: "two" }]);
  stop();
  expect(streams[1]?.isStopped).toBe(true);
});

test("whoever leaves while the ticket is on its way opens no stream", async () => {
  const { tickets, streams, stop } = follow();
  stop();
  tickets[0]?.resolve({ ticket: "one" });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(streams).toEqual([]);
  expect(tickets).toHaveLength(1);
});
