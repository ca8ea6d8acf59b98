import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CliCommand } from "./command.ts";

/** Between the words of a noted run. */
const UNIT = "\u001f";

/** For tests: a program in place of the command-line tool, whose answers are made up. */
export class MadeTool {
  readonly #folder = mkdtempSync(join(tmpdir(), "qm-tool-"));
  readonly command: CliCommand;

  constructor(env: CliCommand["env"]) {
    this.command = {
      command: "/bin/sh",
      args: [join(this.#folder, "tool")],
      env: { ...env, FOLDER: this.#folder },
      kind: "binary",
    };
    this.answer({});
  }

  /**
   * What the tool does, as lines of shell, by the words that its arguments begin with. The first that
   * fits counts; anything else fails.
   */
  answer(answers: Record<string, string>): void {
    const cases = Object.entries(answers).map(([words, does]) => `"${words}"*) ${does} ;;`);
    const script = [
      `line=$(printf '%s${UNIT}' "$PWD" "$@")`,
      `printf '%s\\n' "$line" >> "$FOLDER/runs"`,
      `case "$*" in`,
      ...cases,
      `*) echo "This tool does not know $*." >&2; exit 1 ;;`,
      "esac",
    ];
    writeFileSync(join(this.#folder, "tool"), script.join("\n"));
  }

  /** The runs since the last look: each its folder, then its arguments. */
  takeRuns(): string[][] {
    const file = join(this.#folder, "runs");
    if (!existsSync(file)) return [];
    const lines = readFileSync(file, "utf8").trimEnd().split("\n");
    rmSync(file);
    return lines.map((line) => line.split(UNIT).slice(0, -1));
  }

  remove(): void {
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

/** Prints a JSON answer. */
export function says(answer: unknown): string {
  return `printf '%s\\n' '${JSON.stringify(answer).replaceAll("'", "'\\''")}'`;
}

/** Fails with a sentence. */
export function refuses(sentence: string): string {
  return `printf '%s\\n' '${sentence.replaceAll("'", "'\\''")}' >&2; exit 1`;
}
