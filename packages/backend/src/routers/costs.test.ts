import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;
beforeAll(async () => {
  home = await startTestBackend();
});
afterAll(() => home.stop());

test("an admin sees what this month's model calls cost, by whose key they ran on", async () => {
  const { backend, clock, dana, lee } = home;
  const workspace = { ...home.workspace, side: "hosted" as const };
  const admin = { ...dana, workspace };
  const call = (model: string, costPicoUsd: number) =>
    backend.call(
      "notes.modelUsed",
      {
        requestId: randomUUID(),
        provider: "anthropic",
        model,
        purpose: "assistant",
        inputTokens: 10,
        outputTokens: 3,
        cacheReadTokens: 5,
        cacheWriteTokens: 2,
        costPicoUsd,
        estimated: false,
      },
      admin,
    );
  await call("claude-old", 9e12);
  clock.now = Date.parse("2026-12-02T00:00:00.000Z");
  await call("claude-a", 25e10);
  await call("claude-a", 25e10);
  await call("new-model", 0);
  await backend.call("modelKeys.setPreference", { claudeSource: "platform" }, admin);

  const { month, tokens } = await backend.call("costs.workspace", undefined, admin);
  expect(month).toBe("2026-12");
  expect(tokens).toMatchObject({ countedUsd: 0.5, unpricedCalls: 1, ownKey: [] });
  expect(tokens.ours[0]).toMatchObject({ model: "claude-a", calls: 2, inputTokens: 20, usd: 0.5 });
  await expect(backend.call("costs.workspace", undefined, { ...lee, workspace })).rejects.toThrow(
    "Only a workspace admin can see usage.",
  );
});
