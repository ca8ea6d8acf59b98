import { daemonAnswers } from "@quillmere/daemon/ensure-daemon.ts";
import { readRunningCopy, writeRunningCopy } from "@quillmere/daemon/running-copy.ts";
import { afterAll, expect, test, vi } from "vitest";
import { localCalls } from "./local-calls.ts";
import { MadePerson, PATIENCE } from "./made-person.ts";

const ana = new MadePerson();
const session = ana.newSession();

afterAll(() => ana.leave());

function hook(name: string) {
  const event = { session_id: session.sessionId, cwd: ana.root, hook_event_name: name };
  return ana.run(["hook", "claude-code"], { input: JSON.stringify(event) });
}

function signalDaemon(signal: NodeJS.Signals): void {
  process.kill(readRunningCopy(ana.env)?.pid ?? Number.NaN, signal);
}

/** What the log says last about messages for the session's agent. */
async function consent(): Promise<string | undefined> {
  const { sessionId } = session;
  const { events } = await localCalls(ana.env).machine().query("log.read", { sessionId });
  const types = events.map(({ type }) => type.replace("quillmere.session.", ""));
  expect(types).toContain("capture_mode_changed");
  return types.findLast((type) => type.startsWith("steering_"));
}

test("turning a repository off takes its agents' consent back, also when the daemon was killed", async () => {
  session.says("Show the tides");
  await ana.run(["enable", "--local"]);
  await vi.waitFor(async () => {
    await hook("UserPromptSubmit");
    expect(await consent()).toBe("steering_enabled");
  }, PATIENCE);
  signalDaemon("SIGKILL");
  expect(await ana.run(["disable", "--repository", "."])).toMatchObject({ status: 0, stderr: "" });
  expect(await consent()).toBe("steering_revoked");
  await ana.run(["enable", "--local"]);
  expect(await consent()).toBe("steering_enabled");
});

test("what is off stays off, whatever agents that still run call", async () => {
  await ana.run(["disable"]);
  await hook("Stop");
  expect((await ana.run(["local", "status"])).stdout).toContain("The Local daemon is not running.");
});

test("a daemon that hears nothing any more can be stopped", async () => {
  await ana.run(["local", "start"]);
  signalDaemon("SIGSTOP");
  const copy = readRunningCopy(ana.env);
  if (copy)
    writeRunningCopy({ ...copy, heartbeatAt: copy.startedAt.replace(/^\d+/, "2020") }, ana.env);
  expect((await ana.run(["local", "status"])).stdout).toContain("runs but does not answer now");
  expect((await ana.run(["local", "stop"])).stdout).toBe("The Local daemon has stopped.\n");
  await ana.run(["local", "start"]);
  expect(await daemonAnswers(ana.env)).toBe(true);
});
