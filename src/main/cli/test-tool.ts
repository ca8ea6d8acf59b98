import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeTestFolder } from "@quillmere/computer/test-folder.ts";
import type { CliCommand } from "./command.ts";

/** For tests: a tool that runs lines of JavaScript. The caller's words stand in `process.argv` from 1 on. */
export function scriptTool(script: string, env: CliCommand["env"]): CliCommand {
  return { command: process.execPath, args: ["--eval", script, "--"], env, kind: "binary" };
}

/** For tests: a program in place of the command-line tool, whose answers are made up. */
export class MadeTool {
  readonly #folder = mkdtempSync(join(tmpdir(), "qm-tool-"));
  readonly #runs = join(this.#folder, "runs");
  readonly #env: CliCommand["env"];
  #script = "";

  constructor(env: CliCommand["env"]) {
    this.#env = env;
    this.answer({});
  }

  get command(): CliCommand {
    return scriptTool(this.#script, this.#env);
  }

  /**
   * What the tool does, as lines of JavaScript, by the words that its arguments begin with. The first that
   * fits counts; anything else fails.
   */
  answer(answers: Record<string, string>): void {
    const cases = Object.entries(answers).map(
      ([words, does]) => `if (line.startsWith(${JSON.stringify(words)})) { ${does} } else`,
    );
    this.#script = [
      "const words = process.argv.slice(1);",
      `const run = JSON.stringify([process.cwd(), ...words]) + "\\n";`,
      `fs.appendFileSync(${JSON.stringify(this.#runs)}, run);`,
      `const line = words.join(" ");`,
      ...cases,
      `{ console.error("This tool does not know " + line + "."); process.exitCode = 1; }`,
    ].join("\n");
  }

  /** The runs since the last look: each its folder, then its arguments. */
  takeRuns(): string[][] {
    if (!existsSync(this.#runs)) return [];
    const lines = readFileSync(this.#runs, "utf8").trimEnd().split("\n");
    rmSync(this.#runs);
    return lines.map((line) => JSON.parse(line));
  }

  remove(): void {
    removeTestFolder(this.#folder);
  }
}

/** Prints a JSON answer. */
export function says(answer: unknown): string {
  return `console.log(${JSON.stringify(JSON.stringify(answer))});`;
}

/** Fails with a sentence. */
export function refuses(sentence: string): string {
  return `console.error(${JSON.stringify(sentence)}); process.exitCode = 1;`;
}
