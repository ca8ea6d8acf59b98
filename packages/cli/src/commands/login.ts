import { hostedApiUrl } from "@quillmere/api-client/api-url.ts";
import { signInFailure } from "@quillmere/api-client/client-errors.ts";
import { recheckTeamLayer } from "@quillmere/api-client/daemon-actions.ts";
import { registerDeviceAtLogin } from "@quillmere/api-client/device-key.ts";
import { fetchCliAuthConfig } from "@quillmere/api-client/hosted-api.ts";
import { normalizeApiUrl, writeClientConfig } from "@quillmere/auth-client/client-config.ts";
import { runLogin } from "@quillmere/auth-client/login.ts";
import { UNREACHABLE } from "@quillmere/daemon/team/words.ts";
import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";
import { openHosted } from "../hosted/hosted-calls.ts";
import { refreshWorkspaceList } from "../hosted/workspace-list.ts";
import { NO_SERVICE } from "../words.ts";

/** The sign-in is kept by then. What the service leaves out, the daemon and the app make up for. */
const AFTER_SIGN_IN_MS = 8_000;

/** Signs the person in through their browser, for every program of this computer. */
export const login: Command = async ({ env, args, print }) => {
  const { settings } = readArguments(args, { verb: "login", settings: ["api"] });
  const apiUrl = settings.api === undefined ? hostedApiUrl(env) : normalizeApiUrl(settings.api);
  if (!apiUrl) throw new Error(NO_SERVICE);
  const config = await fetchCliAuthConfig(apiUrl).catch((cause: unknown) => {
    throw signInFailure(cause) === "outdated" ? cause : new Error(UNREACHABLE, { cause });
  });
  if (!config) throw new Error("That service could not be used: it takes no sign-in from here.");
  const { issuer, clientId } = config;
  const person = await runLogin({ env, issuer, clientId, apiUrl, log: print });
  // The address counts only with a sign-in that works there.
  writeClientConfig(apiUrl, env);
  print(`You are signed in as ${person.displayName ?? person.email ?? person.userId}.`);
  const hosted = openHosted(env, AFTER_SIGN_IN_MS);
  const api = { url: hosted.url, client: hosted.client() };
  for (const line of await registerDeviceAtLogin({ env, api })) print(line);
  await refreshWorkspaceList(env, hosted).catch(() => undefined);
  await recheckTeamLayer({ env });
};
