import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Environment } from "@quillmere/computer/environment.ts";
import { pathWithin, realPath } from "@quillmere/computer/files/path-within.ts";
import { BUILD_SETTINGS } from "../build-settings.ts";
import { emailsIn, parseGitConfig, readSmall, repositoryConfig } from "./git-config.ts";
import { isSet } from "./variables.ts";

/** Set by build systems. */
const CI_VARIABLES = [
  "CI",
  "GITHUB_ACTIONS",
  "GITLAB_CI",
  "BUILDKITE",
  "CIRCLECI",
  "JENKINS_URL",
  "TF_BUILD",
  "TEAMCITY_VERSION",
];

export type InternalReason = "ci" | "scratch-home" | "git-origin" | "git-email";

/**
 * Why this computer is the maker's own, or a test's, so that its use can be left out of the figures.
 * Only the yes or no ever leaves it.
 */
export function internalDeviceReason({
  env,
  folder = process.cwd(),
  tmpRoots = defaultTmpRoots(env),
}: {
  env: Environment;
  folder?: string;
  tmpRoots?: string[];
}): InternalReason | undefined {
  try {
    if (CI_VARIABLES.some((name) => isSet(env, name))) return "ci";
    const home = env.HOME || env.USERPROFILE || homedir();
    if (isScratchHome(home, tmpRoots)) return "scratch-home";
    const config = repositoryConfig(folder);
    const origin = config && parseGitConfig(readSmall(config) ?? "").origin;
    if (origin && isOurOrigin(origin)) return "git-origin";
    const files = [...globalConfigs(env, home), ...(config ? [config] : [])];
    return emailsIn(files, home).some(isOurEmail) ? "git-email" : undefined;
  } catch {
    return undefined;
  }
}

function globalConfigs(env: Environment, home: string): string[] {
  const xdg = env.XDG_CONFIG_HOME?.trim() || join(home, ".config");
  return [env.GIT_CONFIG_GLOBAL?.trim() || join(home, ".gitconfig"), join(xdg, "git", "config")];
}

function defaultTmpRoots(env: Environment): string[] {
  return [
    tmpdir(),
    "/tmp",
    "/private/tmp",
    "/var/folders",
    "/private/var/folders",
    "/var/tmp",
    "/private/var/tmp",
    env.TMPDIR ?? "",
  ];
}

/** A test gives its programs a home folder in a temporary one. */
export function isScratchHome(home: string, roots: string[]): boolean {
  if (!home) return false;
  const place = realPath(home);
  return roots
    .filter(Boolean)
    .map(realPath)
    .some((root) => dirname(root) !== root && pathWithin(root, place));
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
const OUR_ORIGIN = new RegExp(`github\\.com[:/]+${escaped(BUILD_SETTINGS.organisation)}/`, "i");
const OUR_EMAIL = new RegExp(`[@.](?:${BUILD_SETTINGS.mailDomains.map(escaped).join("|")})$`, "i");

export function isOurOrigin(url: string): boolean {
  return OUR_ORIGIN.test(url.trim());
}

export function isOurEmail(address: string): boolean {
  return OUR_EMAIL.test(address.trim().replace(/^</, "").replace(/>$/, ""));
}
