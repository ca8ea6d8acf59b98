import { knownWorkspaces } from "@quillmere/api-client/hosted-workspaces.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { signIn } from "@quillmere/hosted/signed-in.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { refreshWorkspaces } from "./refresh-workspaces.ts";

const home = new TestHome();
let service: HostedService;

beforeAll(async () => {
  service = await HostedService.start();
  home.env.QUILLMERE_API_URL = service.url;
});
afterAll(async () => {
  await service.stop();
  home.remove();
});

test("the saved workspaces follow the service, and stay while it does not answer", async () => {
  const ana = service.directory.addPerson("Ana");
  const known = () => knownWorkspaces(home.env, ana.userId).map(({ name }) => name);
  /** A busy machine may give up a first question. */
  const refreshed = (options = {}) =>
    expect.poll(async () => {
      await refreshWorkspaces(home.env, options);
      return known();
    });
  service.directory.addWorkspace("Harbor", [ana]);
  await refreshWorkspaces(home.env);
  expect(known()).toEqual([]);

  signIn(service, home.env, ana);
  await refreshed({ fresh: true }).toEqual(["Harbor"]);

  service.directory.addWorkspace("Tides", [ana]);
  service.faults.add({ on: "principals.workspaces", status: 503, times: 1 });
  await refreshWorkspaces(home.env);
  expect(known()).toEqual(["Harbor"]);
  await refreshed().toEqual(["Harbor", "Tides"]);
});
