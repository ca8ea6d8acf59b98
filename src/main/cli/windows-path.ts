import type { Environment } from "@quillmere/computer/environment.ts";
import type { PathOutcome } from "./path-outcome.ts";
import { runFile } from "./run.ts";

/** The folder comes in a variable: as a part of the script it could run something. */
const ADD_FOLDER = `
$folder = $env:QUILLMERE_PATH_DIR
$parts = @([Environment]::GetEnvironmentVariable('Path', 'User') -split ';' | Where-Object { $_ -ne '' })
if ($parts | Where-Object { $_.TrimEnd('\\') -ieq $folder.TrimEnd('\\') }) { 'already'; exit 0 }
[Environment]::SetEnvironmentVariable('Path', (($parts + $folder) -join ';'), 'User')
'added'
`;

/** Puts a folder on the person's own Path, which new terminals read. */
export async function ensureWindowsPath(folder: string, env: Environment): Promise<PathOutcome> {
  const notChanged = {
    status: "not-changed",
    windows: true,
    line: windowsPathCommand(folder),
  } as const;
  if (env.QUILLMERE_NO_MODIFY_PATH === "1") return notChanged;
  const settings = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass"];
  const { code, stdout } = await runFile("powershell.exe", [...settings, "-Command", ADD_FOLDER], {
    env: { ...env, QUILLMERE_PATH_DIR: folder },
    timeoutMs: 15_000,
  });
  const answer = code === 0 ? stdout.trim().split(/\r?\n/).at(-1) : undefined;
  if (answer === "already") return { status: "on-path" };
  return answer === "added" ? { status: "added-user-path" } : notChanged;
}

/** What a person can run instead. */
function windowsPathCommand(folder: string): string {
  const quoted = folder.replaceAll("'", "''");
  return `[Environment]::SetEnvironmentVariable('Path', [Environment]::GetEnvironmentVariable('Path', 'User') + ';${quoted}', 'User')`;
}
