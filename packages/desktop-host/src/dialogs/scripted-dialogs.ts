import { once } from "node:events";
import type { Dialogs } from "../host.ts";
import type { FolderOptions } from "./folder-picker.ts";

export type DialogAnswer = { folders: string[] } | { button: string };

type AskOptions = Parameters<Dialogs["ask"]>[0];

/** Dialogs that a test answers in advance. One without an answer fails at once: it must not hang. */
export class ScriptedDialogs implements Dialogs {
  readonly #answers: (DialogAnswer | Promise<DialogAnswer>)[];
  readonly #log: (line: string) => void;

  constructor(answers: DialogAnswer[], log: (line: string) => void) {
    this.#answers = [...answers];
    this.#log = log;
  }

  /** A promise keeps the dialog open until it settles. */
  answerNext(answer: DialogAnswer | Promise<DialogAnswer>): void {
    this.#answers.push(answer);
  }

  async pickFolders(options: FolderOptions): Promise<string[]> {
    const answer = await this.#next("pickFolders", options);
    if (!("folders" in answer)) throw unfit("a folder picker", options.message, answer);
    return answer.folders;
  }

  async ask({ signal, ...options }: AskOptions): Promise<number> {
    const closed = signal && once(signal, "abort").then(() => undefined);
    const next = this.#next("ask", options);
    const answer = await (closed ? Promise.race([next, closed]) : next);
    if (!answer) return options.closeButton;
    const button = "button" in answer ? options.buttons.indexOf(answer.button) : -1;
    if (button === -1) {
      throw unfit(`a question with ${options.buttons.join(", ")}`, options.message, answer);
    }
    return button;
  }

  bringForward(): void {
    this.#log("dialog: bringForward");
  }

  async #next(call: string, { parent, ...options }: FolderOptions | AskOptions) {
    this.#log(`dialog: ${call} ${JSON.stringify({ ...options, parent: parent?.id })}`);
    const answer = this.#answers.shift();
    if (!answer) throw new Error(`No answer is left for the dialog "${options.message}".`);
    return await answer;
  }
}

function unfit(dialog: string, message: string, answer: DialogAnswer): Error {
  return new Error(`"${message}" is ${dialog}; ${JSON.stringify(answer)} does not answer it.`);
}
