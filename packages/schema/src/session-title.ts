/** Elements whose content is not the prompt: injected context, command output. */
const DROP_BLOCK = [
  "system-reminder",
  "local-command-stdout",
  "local-command-stderr",
  "local-command-caveat",
  "command-message",
  "user-prompt-submit-hook",
  "bash-stdout",
  "bash-stderr",
];

/** Elements around the prompt itself: a paste, the command typed and its arguments. */
const UNWRAP = ["pasted_content", "command-name", "command-args", "bash-input"];

const ALL_NAMES = [...UNWRAP, ...DROP_BLOCK];
const BLOCK_START = new RegExp(`<(${DROP_BLOCK.join("|")})\\b`, "gi");
const TAG = new RegExp(`</?(?:${ALL_NAMES.join("|")})\\b[^>]*(?:>|$)`, "gi");
const CLIPPED_NAME = /^<\/?([a-z_-]*)$/i;

/** A title without the markup that a harness wraps around prompts. Cleaning twice changes nothing. */
export function cleanSessionTitle(title: string): string {
  const line = title.replace(/\s+/g, " ").trim();
  if (!line.includes("<")) return line;
  const words = withoutClippedTags(withoutBlocks(line).replace(TAG, " "));
  return /^[\s…]*$/.test(words) ? "" : words.replace(/\s+/g, " ").trim();
}

export function sessionTitleOr(title: string | null | undefined, fallback: string): string {
  return cleanSessionTitle(title ?? "") || fallback;
}

const FORK = / \(fork(?: (\d+))?\)$/;

/** A fork begins with its parent's words: its title tells the two apart. */
export function forkTitle(title: string): string {
  const parent = FORK.exec(title);
  if (!parent) return `${title} (fork)`;
  return `${title.slice(0, parent.index)} (fork ${Number(parent[1] ?? 1) + 1})`;
}

/** An element that is never closed reaches to the end. One pass, however many tags stay open. */
function withoutBlocks(text: string): string {
  let kept = "";
  let position = 0;
  for (const start of text.matchAll(BLOCK_START)) {
    if (start.index < position) continue;
    const opened = text.indexOf(">", start.index);
    if (opened === -1) break;
    kept += `${text.slice(position, start.index)} `;
    position = endOfElement(text, start[1] ?? "", opened + 1);
  }
  return kept + text.slice(position);
}

function endOfElement(text: string, name: string, from: number): number {
  const closing = new RegExp(`</${name}\\s*>`, "gi");
  closing.lastIndex = from;
  return closing.test(text) ? closing.lastIndex : text.length;
}

/** Titles are cut to a length, sometimes in the middle of a tag. */
function withoutClippedTags(text: string): string {
  let kept = text.trimEnd();
  while (endsInClippedTag(kept)) kept = kept.slice(0, kept.lastIndexOf("<")).trimEnd();
  return kept;
}

function endsInClippedTag(text: string): boolean {
  const start = text.lastIndexOf("<");
  const name = start === -1 ? "" : CLIPPED_NAME.exec(text.slice(start))?.[1]?.toLowerCase();
  return (
    name !== undefined && name.length >= 3 && ALL_NAMES.some((known) => known.startsWith(name))
  );
}
