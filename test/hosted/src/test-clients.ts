import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openHostedApi } from "@quillmere/api-client/hosted-api.ts";
import type { Person } from "./directory.ts";
import type { HostedService } from "./service.ts";
import { signIn } from "./signed-in.ts";

/** The environment of a computer of its own, on which the person is signed in. */
export function homeOf(person: Person, service: HostedService) {
  const env = { HOME: mkdtempSync(join(tmpdir(), "home-")) };
  signIn(service, env, person);
  return env;
}

/** The procedures as this person calls them. */
export function apiOf(person: Person, service: HostedService) {
  const api = openHostedApi({ env: homeOf(person, service) });
  if (!api) throw new Error("no hosted API");
  return api.client;
}
