import type { Environment } from "@quillmere/computer/environment.ts";

/** A switch in the environment: empty, "0" and "false" leave it off. */
export function isSet(env: Environment, name: string): boolean {
  const value = env[name]?.trim().toLowerCase() ?? "";
  return value !== "" && value !== "0" && value !== "false";
}
