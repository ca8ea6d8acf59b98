import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { HostedService } from "./service.ts";
import { signIn } from "./signed-in.ts";

let service: HostedService;
beforeAll(async () => {
  service = await HostedService.start();
});
afterAll(() => service.stop());

test("a person reaches their workspace's procedures with their sign-in", async () => {
  const ana = service.directory.addPerson("Ana");
  service.directory.addWorkspace("Harbor", [ana]);
  const env = { HOME: mkdtempSync(join(tmpdir(), "home-")) };
  signIn(service, env, ana);
  const api = openHostedApi({ env });
  expect(await api?.client.query("terminal.me")).toEqual({ id: ana.principalId, name: "Ana" });
  expect(service.backendFaults).toEqual([]);
});
