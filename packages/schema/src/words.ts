/** "1 issue", "3 issues"; without a word for many, the word for one gets an "s". */
export function plural(count: number, one: string, many = `${one}s`): string {
  return `${count} ${count === 1 ? one : many}`;
}

/** "Ada", "Ada and Ben", "Ada, Ben and Cleo"; or with "or" before the last one. */
export function joinNames(names: readonly string[], before: "and" | "or" = "and"): string {
  const last = names.at(-1) ?? "";
  const others = names.slice(0, -1);
  return others.length === 0 ? last : `${others.join(", ")} ${before} ${last}`;
}

/** Hebrew, Arabic and the scripts beside them. */
const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** A name in a sentence of ours: one that reads from the right must not turn the sentence around. */
export function nameInSentence(name: string): string {
  return FROM_THE_RIGHT.test(name) ? `\u2068${name}\u2069` : name;
}

/** The first word of a name, for a heading that addresses the person; "" for a blank name. */
export function firstName(name: string): string {
  return name.trim().split(/\s+/, 1)[0] ?? "";
}

/** Text in one line, cut to a length. */
export function oneLine(text: string, length: number): string {
  const line = text
    .slice(0, length * 4)
    .replace(/\s+/g, " ")
    .trim();
  return line.length > length ? `${line.slice(0, length - 1)}…` : line;
}

/** A failure's own words, whatever was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** What a person reads when a fault of ours, or an answer in a form of its own, stopped something. */
export const FAULT = "Quillmere could not do that. Try again in a moment.";

/** Errors that the engine and our checks of forms throw. Their words are for developers. */
const FAULTS = /^(?:Type|Range|Reference|Syntax|URI|\$?Zod)Error$/;

/** Node says so also of a disk that is read-only. */
const NO_FOLDER = /^ENOENT: .+?, mkdir '(.+)'/;

/** How the system words a failed call: "EACCES: permission denied, open '/home/sam/notes'". */
const SYSTEM_FAILURE = /^E[A-Z]+: (.+?), \w+(?: '(.+?)')?/;

export function isFault(error: unknown): boolean {
  return error instanceof Error && FAULTS.test(error.name);
}

/** A failure as a person reads it. */
export function sentenceOf(error: unknown): string {
  if (isFault(error)) return FAULT;
  const message = messageOf(error);
  const folder = NO_FOLDER.exec(message)?.[1];
  if (folder) return `${folder} could not be used: no folder can be made there.`;
  const [, reason, path] = SYSTEM_FAILURE.exec(message) ?? [];
  if (!reason) return message;
  return path ? `${path} could not be used: ${reason}.` : `This could not be written: ${reason}.`;
}
