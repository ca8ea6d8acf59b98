import type { Environment } from "@quillmere/computer/environment.ts";
import { askLoginShell } from "@quillmere/computer/login-shell.ts";

const MARKER = "__quillmere_lookup__";

/** Where a terminal begins. The app's own PATH is widened, so it says nothing about the person's. */
const LAUNCH_PATH = "/usr/bin:/bin:/usr/sbin:/sbin";

/** Readable by sh, bash, zsh and fish. */
const QUESTIONS = [
  `printf '%s\\n' ${MARKER}`,
  `printf 'path=%s\\n' "$PATH"`,
  `printf 'nomodify=%s\\n' "$QUILLMERE_NO_MODIFY_PATH"`,
  "printf 'found='",
  "command -v quillmere",
  "printf '\\n'",
].join("; ");

interface ShellLookup {
  onPath: boolean;
  /** The `quillmere` that a terminal runs. */
  found: string | undefined;
  /** The person wants no program to change their PATH. */
  noModifyPath: boolean;
}

/** What the person's own login shell finds; nothing when it cannot be asked. */
export async function loginShellLookup(
  shell: string | undefined,
  folder: string,
  env: Environment,
): Promise<ShellLookup | undefined> {
  const surroundings = { ...env, PATH: LAUNCH_PATH };
  const printed = await askLoginShell(QUESTIONS, { env: surroundings, shell, timeoutMs: 5_000 });
  // A start-up file may have printed anything before.
  const answers = printed?.split(MARKER)[1];
  if (answers === undefined) return undefined;
  const field = (key: string) => new RegExp(`^${key}=(.*)$`, "m").exec(answers)?.[1]?.trim() ?? "";
  const found = field("found");
  return {
    onPath: pathParts(field("path")).includes(withoutSlash(folder)),
    found: found.startsWith("/") ? found : undefined,
    noModifyPath: field("nomodify") === "1",
  };
}

/** Older versions of fish print a list with blanks. */
function pathParts(path: string): string[] {
  return path.split(path.includes(":") ? ":" : /\s+/).map(withoutSlash);
}

function withoutSlash(folder: string): string {
  return folder.replace(/\/+$/, "");
}
