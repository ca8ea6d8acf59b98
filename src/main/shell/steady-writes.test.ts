import { expect, test } from "vitest";
import { throughOutage, withSteadyWrites } from "./steady-writes.ts";

/** A backend that does each request once, and whose answers get lost until a time. */
function forgetfulBackend() {
  const done: string[] = [];
  const messages: unknown[] = [];
  const backend = { messages, losesAnswersUntil: 0, now: 0 };
  const client = withSteadyWrites(
    {
      query: async () => null,
      async mutate(_path, input, { requestId = "" } = {}) {
        if (!done.includes(requestId)) messages.push(input);
        done.push(requestId);
        if (backend.now < backend.losesAnswersUntil) throw new Error("The connection was closed.");
        return null;
      },
    },
    {
      now: () => backend.now,
      sleep: async (ms) => {
        backend.now += ms;
      },
    },
  );
  return Object.assign(backend, {
    say: (text: string) => client.mutate("post", text),
    interrupt: () => client.mutate("terminal.interrupt", "The turn"),
    show: (scope: string) => client.mutate("sessions.setVisibility", scope),
  });
}

test("a message sent into a short outage arrives once, and its sender hears of no outage", async () => {
  const backend = forgetfulBackend();
  backend.losesAnswersUntil = 4_000;
  await backend.say("Go on");
  expect(backend.messages).toEqual(["Go on"]);
});

test("a message that is sent again because its answer was lost arrives once", async () => {
  const backend = forgetfulBackend();
  backend.losesAnswersUntil = 8_000;
  await expect(backend.say("Go on")).rejects.toThrow();
  expect(backend.now).toBeLessThanOrEqual(5_000);
  await backend.say("Go on");
  expect(backend.messages).toEqual(["Go on"]);
});

test("an interruption whose answer was lost does not stand for that of the next turn", async () => {
  const backend = forgetfulBackend();
  backend.losesAnswersUntil = 8_000;
  await expect(backend.interrupt()).rejects.toThrow();
  expect(backend.messages).toHaveLength(1);
  await backend.interrupt();
  expect(backend.messages).toHaveLength(2);
});

test("a choice whose answer was lost can be made again after another one", async () => {
  const backend = forgetfulBackend();
  backend.losesAnswersUntil = 8_000;
  await expect(backend.show("restricted")).rejects.toThrow();
  backend.now = 9_000;
  await backend.show("workspace");
  await backend.show("restricted");
  expect(backend.messages).toEqual(["restricted", "workspace", "restricted"]);
});

test("the same words later on are another message", async () => {
  const backend = forgetfulBackend();
  await backend.say("Go on");
  await backend.say("Go on");
  backend.losesAnswersUntil = 60_000;
  await expect(backend.say("Go on")).rejects.toThrow();
  backend.now = 3_600_000;
  await backend.say("Go on");
  expect(backend.messages).toHaveLength(4);
});

test.each([
  { startsWithinMs: 3_000, answer: "sessions", waitedMs: 3_000 },
  { startsWithinMs: 60_000, answer: "Nothing answers.", waitedMs: 4_800 },
])("a question to a daemon that starts within $startsWithinMs ms gets: $answer", async (row) => {
  let now = 0;
  const clock = {
    now: () => now,
    sleep: async (ms: number) => {
      now += ms;
    },
  };
  const ask = async () => {
    if (now < row.startsWithinMs) throw new Error("Nothing answers.");
    return "sessions";
  };
  const answer = await throughOutage(ask, clock).catch((error: Error) => error.message);
  expect([answer, now]).toEqual([row.answer, row.waitedMs]);
});

test("choices about one thing arrive in their order, through an outage and a slow answer", async () => {
  let isOut = true;
  const arrived: string[] = [];
  const { promise: answer, resolve } = Promise.withResolvers<null>();
  const { mutate } = withSteadyWrites({
    query: async () => null,
    async mutate(_path, input) {
      const { entityId, status } = Object(input);
      if (isOut && entityId === "W-1") throw new Error("Nothing answers.");
      arrived.push(`${entityId} ${status}`);
      return status === "doing" ? answer : null;
    },
  });
  const choose = (entityId: string, status: string) => mutate("items.update", { entityId, status });
  const choices = [choose("W-1", "doing"), choose("W-2", "done")];
  await new Promise(setImmediate);
  isOut = false;
  choices.push(choose("W-1", "done"));
  await expect.poll(() => arrived).toEqual(["W-2 done", "W-1 doing"]);
  resolve(null);
  await Promise.all(choices);
  expect(arrived).toEqual(["W-2 done", "W-1 doing", "W-1 done"]);
});
