import { createTRPCUntypedClient } from "@trpc/client";
import { expect, test } from "vitest";
import type { CallResult } from "../../shared/channels.ts";
import { createDesktopApi, desktopApiErrorCode, ipcLink } from "./procedures.ts";

function bridgeThat(answer: (...call: unknown[]) => Promise<CallResult>) {
  const calls: unknown[][] = [];
  const call = (kind: string) => (path: string, input?: unknown) => {
    calls.push([kind, path, input]);
    return answer(kind, path, input);
  };
  const api = { query: call("query"), mutate: call("mutate"), stream: () => () => {} };
  return { bridge: { api }, calls };
}

const failureOf = (call: Promise<unknown>): Promise<unknown> =>
  call.then(
    () => undefined,
    (error: unknown) => error,
  );

test("a call carries its path and input, and answers the data", async () => {
  const { bridge, calls } = bridgeThat(async (kind) => ({ ok: true, data: `${kind} done` }));
  const api = createDesktopApi(bridge);
  const path: string = "later.write";
  expect(await api.query("search.universal", { query: "cents" })).toBe("query done");
  expect(await api.mutate(path, { a: 1 })).toBe("mutate done");
  expect(calls).toEqual([
    ["query", "search.universal", { query: "cents" }],
    ["mutate", "later.write", { a: 1 }],
  ]);
});

test.each<[string, () => Promise<CallResult>, object, string | null]>([
  [
    "the backend's own sentence and code",
    async () => ({ ok: false, error: { message: "Sign in first.", code: "UNAUTHORIZED" } }),
    { message: "Sign in first.", data: { code: "UNAUTHORIZED" } },
    "UNAUTHORIZED",
  ],
  [
    "no code when the backend was out of reach",
    async () => ({ ok: false, error: { message: "Offline.", code: null } }),
    { message: "Offline." },
    null,
  ],
  ["a refused bridge", () => Promise.reject("Refused."), { message: "Refused." }, null],
])("a failed call rejects with %s", async (_, answer, shape, code) => {
  const failure = await failureOf(createDesktopApi(bridgeThat(answer).bridge).query("health.ping"));
  expect(failure).toMatchObject(shape);
  expect(desktopApiErrorCode(failure)).toBe(code);
});

test("a subscription is refused without a call", () => {
  const { bridge, calls } = bridgeThat(async () => ({ ok: true, data: 1 }));
  const heard: unknown[] = [];
  createTRPCUntypedClient({ links: [ipcLink(bridge)] }).subscription("a.b", undefined, {
    onError: (error) => heard.push(error.message, desktopApiErrorCode(error)),
  });
  expect(heard).toEqual([
    "Subscriptions are not available over the desktop bridge.",
    "METHOD_NOT_SUPPORTED",
  ]);
  expect(calls).toEqual([]);
});

test("an answer after the caller gave up is dropped", async () => {
  const { bridge } = bridgeThat(async () => ({ ok: false, error: { message: "no", code: null } }));
  const link = ipcLink(bridge)({});
  const heard: string[] = [];
  const op = { id: 1, type: "query" as const, path: "a.b", input: 1, context: {}, signal: null };
  const call = link({ op, next: () => expect.fail("a terminating link") }).subscribe({
    next: () => heard.push("data"),
    error: () => heard.push("error"),
  });
  call.unsubscribe();
  await new Promise((resolve) => setTimeout(resolve));
  expect(heard).toEqual([]);
});
