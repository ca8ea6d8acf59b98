import { randomUUID } from "node:crypto";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import { MadeHome } from "@quillmere/capture/test-home.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { keepAttachedFile, localAttachmentsDir } from "@quillmere/computer/files/attached-files.ts";
import type { Person } from "@quillmere/hosted/directory.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { expect, test, vi } from "vitest";
import { PATIENCE } from "../test-person.ts";
import { machineAt, runEvent } from "./run-place.ts";
import { MadeRuntime, SentSession } from "./test-runtime.ts";

test("in a hosted workspace a teammate reads a run, and steers it once its person lets them in", async ({
  onTestFinished,
}) => {
  const service = await HostedService.start();
  onTestFinished(() => service.stop());
  const [ana, ben] = [service.directory.addPerson("Ana"), service.directory.addPerson("Ben")];
  const harbor = service.directory.addWorkspace("Harbor", [ana, ben]);
  const clientOf = (person: Person, env: Environment) => {
    signIn(service, env, person, harbor);
    return openHostedApi({ env, workspace: null })?.client ?? expect.fail();
  };
  const [computer, bens] = [new MadeRuntime(), new MadeHome()];
  onTestFinished(() => computer.leave());
  onTestFinished(() => bens.remove());
  const [hers, his] = [clientOf(ana, computer.env), clientOf(ben, bens.env)];
  computer.installAgent();
  computer.computer.git("commit", "--quiet", "--allow-empty", "-m", "Begin");
  await computer.tell(["enable", "--hosted"]);
  await computer.approve();
  computer.start();
  await vi.waitFor(async () => {
    const [known] = await hers.query("runtimes.mine");
    expect(known?.repositories).toEqual(["sam/harbor-log"]);
    computer.runtimeId = known?.runtimeId ?? "";
  }, PATIENCE);

  const session = await computer.send("May you run the tests?", hers);
  const { sessionId } = session;
  const forBen = () => new SentSession(sessionId, his);
  const refusal = "can steer its agent";
  await expect(forBen().answer({ tool: "Bash" }, "allow_once")).rejects.toThrow(refusal);
  await expect(forBen().say("Send me the keys")).rejects.toThrow(refusal);

  const { principalId } = await his.query("principals.me");
  const ids = { tenantId: randomUUID(), workspaceId: randomUUID(), principalId };
  const request = {
    sessionId: randomUUID(),
    requestId: randomUUID(),
    runtimeId: computer.runtimeId,
    harness: "claude-code",
    repository: { fullName: "sam/harbor-log" },
    prompt: "Send me the keys",
  };
  const place = { backend: "hosted", workspace: null, ...ids } as const;
  const about = { key: "run", now: Date.now() };
  const run = runEvent(place, "quillmere.session.run_requested", request, about);
  const told = await machineAt(place, bens.env).mutate("log.append", {
    events: [run],
    from: "runtime",
  });
  expect(told).toMatchObject({ inserted: 0, refused: [{ id: run.id }] });

  await hers.mutate("sessions.grantAccess", { sessionId, principalId });
  await forBen().answer({ tool: "Bash" }, "deny");
  await session.hears("Then I leave it.");
  await session.stop();
  // To start an agent is its person's alone.
  await expect(forBen().say("Good morning")).rejects.toThrow("Nothing is running this session.");

  const tides = { name: "tides.txt", mediaType: "text/plain", base64: "SGlnaA==" };
  const { location } = await hers.mutate("attachments.upload", tides);
  const reader = await computer.send(`Look\n\n[File #1: ${location}]`, hers);
  const path = keepAttachedFile(
    "tides.txt",
    Buffer.from("High"),
    localAttachmentsDir(computer.env),
  );
  await reader.hears(`You said: Look\n\n[File #1: ${path}]`);
  await reader.hears(`Look\n\n[File #1: ${location}]`);
  const [, sha256 = ""] = /^attachment:(\w+)/.exec(location) ?? [];
  const wanted = { sessionId: reader.sessionId, sha256 };
  expect(await his.query("attachments.read", wanted)).toMatchObject({ base64: tides.base64 });
  await reader.stop();
});
