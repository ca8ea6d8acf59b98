import { expect, test } from "vitest";
import { withSteadyWrites } from "./steady-writes.ts";

/** A backend that does each request once, and whose answers may get lost. */
function forgetfulBackend() {
  const done: string[] = [];
  const messages: unknown[] = [];
  const backend = { messages, losesAnswers: false, now: 0 };
  const client = withSteadyWrites(
    {
      query: async () => null,
      async mutate(_path, input, { requestId = "" } = {}) {
        if (!done.includes(requestId)) messages.push(input);
        done.push(requestId);
        if (backend.losesAnswers) throw new Error("The connection was closed.");
        return null;
      },
    },
    () => backend.now,
  );
  return Object.assign(backend, { say: (text: string) => client.mutate("post", text) });
}

test("a message that is sent again because its answer was lost arrives once", async () => {
  const backend = forgetfulBackend();
  backend.losesAnswers = true;
  await expect(backend.say("Go on")).rejects.toThrow();
  await expect(backend.say("Go on")).rejects.toThrow();
  backend.losesAnswers = false;
  await backend.say("Go on");
  expect(backend.messages).toEqual(["Go on"]);
});

test("the same words later on are another message", async () => {
  const backend = forgetfulBackend();
  await backend.say("Go on");
  await backend.say("Go on");
  backend.losesAnswers = true;
  await expect(backend.say("Go on")).rejects.toThrow();
  Object.assign(backend, { losesAnswers: false, now: 3_600_000 });
  await backend.say("Go on");
  expect(backend.messages).toHaveLength(4);
});
