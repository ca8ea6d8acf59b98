// What Git for Windows brings, git.exe and sh.exe, played by this system's own.
import { spawn, spawnSync } from "node:child_process";
import { resolve } from "node:path";
import { driveC, toUnix, toWindows } from "./bridge-paths.mjs";

const TELL_PATHS = ["rev-parse", "worktree", "for-each-ref", "--exec-path"];
const RUN_HOOKS = /^(commit|merge|rebase|cherry-pick|push|checkout|status)$/;

/** It takes paths with both slashes, and tells them with a drive. */
export function startGit(folder, words, env, tell) {
  const given = unixWords(words);
  if (words.some((word) => RUN_HOOKS.test(word)))
    allowHooks(resolve(toUnix(folder), given[0] === "-C" ? given[1] : "."));
  const [program, ...args] =
    given[0] === "--exec-path"
      ? ["echo", `${driveC}/Program Files/Git/mingw64/libexec/git-core`]
      : ["git", ...given];
  const child = spawn(program, args, { cwd: toUnix(folder), env });
  const tellsPaths = TELL_PATHS.some((word) => words.includes(word));
  child.stdout.on("data", (data) => tell(1, tellsPaths ? windowsPaths(data) : data));
  const takesPaths = words.includes("--stdin-paths");
  const write = (data) =>
    child.stdin.write(takesPaths ? String(data).split("\n").map(toUnix).join("\n") : data);
  return { child, pipe: child.stdin, write };
}

function unixWords(words) {
  const paths = words.includes("--") ? words.indexOf("--") : words.length;
  return words.map((word, at) => {
    if (at > paths) return toUnix(word).replaceAll("\\", "/");
    // A command for Git's shell, which also takes such paths.
    if (word.startsWith("alias."))
      return word.replace(/'C:\\/gi, `'${driveC}/`).replace(/\\(?!'')/g, "/");
    return toUnix(word);
  });
}

function windowsPaths(data) {
  const lines = String(data).split("\n").map(toWindows).join("\n");
  return Buffer.from(lines.replaceAll(` ${driveC}/`, " C:/"));
}

export function startShell(folder, words, env, tell) {
  const cwd = toUnix(folder);
  const given = words.map((word) =>
    word.replace(/(?<![\w/])(?:[Cc]:|\/c)(?=\/)/g, driveC).replace(/(?<![\w/])[Zz]:(?=\/)/g, ""),
  );
  allowHooks(cwd);
  const child = spawn("sh", given, { cwd, env, detached: true });
  child.stdout.on("data", (data) => tell(1, data));
  child.kill = () =>
    child.exitCode === null && child.signalCode === null && process.kill(-child.pid);
  return { child, pipe: child.stdin, write: (data) => child.stdin.write(data) };
}

/** On Windows every hook is a program, whatever its mode. */
function allowHooks(folder) {
  const hooks = "$(git rev-parse --git-path hooks)";
  spawnSync("sh", ["-c", `[ -d "${hooks}" ] && chmod +x "${hooks}"/*`], {
    cwd: folder,
    stdio: "ignore",
  });
}
