import { isRunning } from "@quillmere/auth-client/is-running.ts";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { PATIENCE } from "../made-person.ts";
import { MadeRuntime } from "./made-runtime.ts";

const ana = new MadeRuntime();
beforeAll(() => ana.beginWithAgent());
afterAll(() => ana.leave());

describe("a run that is told to end while its agent waits", () => {
  async function waitingRun(prompt: string) {
    const session = await ana.send(prompt);
    await session.event("permission_requested", { tool: "AskUserQuestion" });
    const started = await session.event("run_started");
    const pid = Number(Object(started?.placement).pid);
    const isOver = () => vi.waitFor(() => expect(isRunning(pid)).toBe(false), PATIENCE);
    return { session, pid, isOver };
  }

  test("ends and says so", async () => {
    const { session, pid, isOver } = await waitingRun("Which choices are left?");
    process.kill(pid, "SIGTERM");
    await session.event("run_ended", { reason: "host_shutdown" });
    // Nobody answered, so no answer stands under anybody's name.
    const { runEvents } = await session.tail();
    expect(runEvents.map(({ type }) => type)).not.toContain(
      "quillmere.session.permission_resolved",
    );
    await isOver();
  });

  test("ends without its log too, which hears of it later", async () => {
    const { session, pid, isOver } = await waitingRun("Which choices remain?");
    ana.end();
    await ana.tell(["local", "stop"]);
    process.kill(pid, "SIGTERM");
    await isOver();
    ana.start();
    await session.event("run_ended", { reason: "host_shutdown" });
  });
});
