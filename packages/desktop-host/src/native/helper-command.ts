import type { Platform } from "../frame/menu-keys.ts";
import type { HelperOptions } from "./helper.ts";
import { macHelper } from "./mac-helper.ts";
import { WINDOWS_HELPER } from "./windows-helper.ts";

/** Compiles what stands in the first line, and leaves the others to it. */
const COMPILE = [
  "$source = ([Console]::In.ReadLine() | ConvertFrom-Json).source",
  "Add-Type $source -ReferencedAssemblies System.Windows.Forms, System.Drawing, System.Web.Extensions",
  "[Helper]::Run()",
].join("; ");

/** The helper of macOS or Windows, made of what every such system has. */
export function helperCommand(platform: Platform): Pick<HelperOptions, "command" | "opening"> {
  if (platform === "win32") {
    const options = ["-NoProfile", "-NonInteractive", "-Sta", "-InputFormat", "None"];
    return {
      command: ["powershell.exe", ...options, "-Command", COMPILE],
      opening: { source: WINDOWS_HELPER },
    };
  }
  return { command: ["osascript", "-l", "JavaScript", "-e", `(${macHelper})(ObjC, $)`] };
}
