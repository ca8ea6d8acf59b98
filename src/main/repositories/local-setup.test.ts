import { join } from "node:path";
import { captureDestination } from "@quillmere/api-client/backend-choice.ts";
import { readDeviceConfig } from "@quillmere/api-client/local-device.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { beforeEach, expect, test } from "vitest";
import type { CliInstallOutcome } from "../cli/install-cli.ts";
import { TestHome } from "../cli/test-home.ts";
import { makeRelease } from "../cli/test-release.ts";
import { moveToHosted, setUpLocal } from "./local-setup.ts";

let home: TestHome;
beforeEach(() => {
  home = new TestHome();
  return () => home.remove();
});

test("Local is set up with the app's own tool, and the computer moves back to hosted", async () => {
  const service = await HostedService.start();
  const ana = service.directory.addPerson("Ana");
  service.directory.addWorkspace("Harbor", [ana]);
  home.env.QUILLMERE_API_URL = service.url;
  signIn(service, home.env, ana);

  const lines: string[] = [];
  const onLine = (line: string) => lines.push(line);
  const options = { env: home.env, fallback: home.tool, onLine, move: true };
  expect(await setUpLocal(options)).toEqual({ ok: true });
  expect(lines).toContain("The Local daemon is answering.");
  expect(readDeviceConfig(home.env)).toBeDefined();
  expect(captureDestination(home.env).kind).toBe("local");

  expect(await moveToHosted(home.tool, home.env)).toEqual({ ok: true });
  expect(captureDestination(home.env)).toMatchObject({ kind: "hosted", moved: true });
  await service.stop();
});

test("the installed copy sets Local up, after its own lines; a failed install ends it", async () => {
  const lines: string[] = [];
  const onLine = (line: string) => lines.push(line);
  const options = { env: home.env, fallback: undefined, onLine, move: false };
  const bin = join(home.path, "quillmere.exe");
  makeRelease(bin, "console.log(process.argv.slice(1).join(' '))");
  const installed: CliInstallOutcome = {
    ok: true,
    action: "installed",
    bin,
    lines: ["Installed quillmere 1.9.0."],
  };
  expect(await setUpLocal({ ...options, install: async () => installed })).toEqual({ ok: true });
  expect(lines).toEqual(["Installed quillmere 1.9.0.", "enable --local --no-folder"]);

  const failed: CliInstallOutcome = { ok: false, message: "No room." };
  expect(await setUpLocal({ ...options, install: async () => failed })).toEqual(failed);
});
