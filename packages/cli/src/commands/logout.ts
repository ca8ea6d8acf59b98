import { recheckTeamLayer } from "@quillmere/api-client/daemon-actions.ts";
import { revokeDeviceAtLogout } from "@quillmere/api-client/device-key.ts";
import {
  clearCredentials,
  credentialsPath,
  readCredentials,
} from "@quillmere/auth-client/credential.ts";
import { readArguments } from "../arguments.ts";
import type { Command } from "../command.ts";

/** Signs this computer out, for every program on it. */
export const logout: Command = async ({ env, args, print }) => {
  readArguments(args, { verb: "logout" });
  const path = credentialsPath(env);
  if (!readCredentials(path)) {
    print("You were not signed in.");
    return;
  }
  for (const line of await revokeDeviceAtLogout({ env })) print(line);
  clearCredentials(path);
  await recheckTeamLayer({ env });
  print("You are signed out.");
};
