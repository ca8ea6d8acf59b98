/** What runs a command line. Both shells know `sleep`, and whatever else a script asks for. */
export function inShell(command: string): [program: string, ...args: string[]] {
  return process.platform === "win32"
    ? ["powershell.exe", "-NoProfile", "-Command", command]
    : ["sh", "-c", command];
}
