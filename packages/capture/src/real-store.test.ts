import { createApiClient } from "@quillmere/api-client/client.ts";
import { staticTokenSource } from "@quillmere/auth-client/token-source.ts";
import { serve, startTestBackend } from "@quillmere/backend/test-backend.ts";
import type { MachineContract } from "@quillmere/schema/procedures/contract.ts";
import { afterEach, expect, test } from "vitest";
import { logBehind } from "./capture-log.ts";
import { MadeComputer } from "./test-computer.ts";

const undo: (() => unknown)[] = [];
afterEach(async () => {
  for (const stop of undo.splice(0).reverse()) await stop();
});

test("captured sessions can be read from the real store, also after a second reading", async () => {
  const computer = new MadeComputer();
  undo.push(() => computer.remove());
  for (const agent of ["claude-code", "codex", "gemini"] as const) computer.place(agent);
  const backend = await startTestBackend();
  undo.push(backend.stop);
  const { url, stop } = await serve(backend);
  undo.push(stop);
  const tokens = staticTokenSource("dana");
  const machine = createApiClient<MachineContract>({ url: `${url}/machine`, tokens });
  const { tenantId, workspaceId } = backend.workspace;
  const { principalId } = backend.dana.caller;
  const log = logBehind(machine, { tenantId, workspaceId, principalId });

  await computer.capture({ logsOf: async () => [log] });
  await computer.capture({ logsOf: async () => [log], folder: `${computer.home}/anew` });
  expect(computer.lines).toEqual([]);
  const { sessions } = await createApiClient({ url, tokens }).query("sessions.list", {});
  const titles = sessions.map(({ displayTitle }) => displayTitle).toSorted();
  expect(titles).toEqual([
    "Sort the boats by name and filter them",
    expect.stringMatching(/^The CSV export puts boats/),
    "Tides on the day page",
  ]);
});
