import { basename, join } from "node:path";

interface StartUpLine {
  /** The file that the person's shell reads for every new terminal. */
  file: string;
  /** What puts the folder on their PATH. */
  line: string;
  /** The folder as it stands in the line. */
  folder: string;
}

/** How a person's shell is told about one more folder with commands. */
export function shellStartup(
  folder: string,
  { shell = "", home, platform }: { shell?: string; home: string; platform: string },
): StartUpLine {
  const name = basename(shell);
  if (name === "fish") {
    // There a backslash before a backtick would stay.
    const quoted = folder.replace(/["$\\]/g, "\\$&");
    const file = join(home, ".config/fish/conf.d/quillmere.fish");
    return { file, line: `fish_add_path "${quoted}"`, folder: quoted };
  }
  const quoted = folder.replace(/["$\\`]/g, "\\$&");
  const bash = platform === "darwin" ? ".bash_profile" : ".bashrc";
  const file = { zsh: ".zshrc", bash }[name] ?? ".profile";
  return { file: join(home, file), line: `export PATH="${quoted}:$PATH"`, folder: quoted };
}
