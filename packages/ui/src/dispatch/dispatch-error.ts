import type { TargetOption } from "./targets.ts";

/** What stands in place of a refusal that is not for the person. */
const GENERIC_FAILURE = "Quillmere could not start the session. Try again.";

/** A refused start, and the chooser that it is about. */
export interface DispatchErrorView {
  field?: "target" | "repository" | "harness" | "prompt" | "issue";
  text: string;
}

export interface DispatchRefusal {
  /** The procedure's code; none when no backend answered. */
  code?: string;
  message?: string;
}

const FIELDS = [
  ["target", /paused|not taking runs/],
  ["repository", /checkout|repository/],
  ["harness", /not installed|not signed in|cannot start|cannot be started|harness|claude code/],
  ["prompt", /slash command|prompt/],
] as const;

/** A sentence for a terminal, not for this screen. */
const NAMES_A_COMMAND = /`|quillmere\s+(?:runtime|login|work|setup|enable|doctor|local)/i;

export function dispatchErrorView(
  { code, message = "" }: DispatchRefusal,
  target?: TargetOption,
): DispatchErrorView {
  const told = withShownName(message.trim(), target);
  const words = told.toLowerCase();
  const field = FIELDS.find(([, pattern]) => pattern.test(words))?.[0];
  switch (code) {
    case "PRECONDITION_FAILED":
      if (words.includes("hosted runs are not available")) {
        return { field: "target", text: "Cloud runs are not turned on for this workspace." };
      }
      return { field, text: sentenceOf(told) };
    case "BAD_REQUEST":
    case "FORBIDDEN":
    case "CONFLICT":
      return { field, text: sentenceOf(told) };
    case "NOT_FOUND":
      return /issue|item/.test(words)
        ? { field: "issue", text: "That issue is not available to you. Pick another one." }
        : {
            field: "target",
            text: "That machine is not available to you any more. Pick another place to run this.",
          };
    case "DISK_FULL":
      return { text: told };
    case "UNAUTHORIZED":
      return { text: "Sign in again to start a session." };
    case "TOO_MANY_REQUESTS":
      return { text: "Too many sessions started just now. Try again in a minute." };
    default:
      return { text: GENERIC_FAILURE };
  }
}

/** The backend knows a machine by its own name, which "This computer" may stand for. */
function withShownName(told: string, target: TargetOption | undefined): string {
  const own = target?.runtime?.name;
  if (!own) return told;
  if (told.startsWith(`${own} `)) return `${target.name}${told.slice(own.length)}`;
  const ending = ` ${own}.`;
  return told.endsWith(ending) ? `${told.slice(0, -ending.length)} ${target.name}.` : told;
}

function sentenceOf(told: string): string {
  if (told === "" || NAMES_A_COMMAND.test(told)) return GENERIC_FAILURE;
  const sentence = told.charAt(0).toUpperCase() + told.slice(1);
  return /[.!?]$/.test(sentence) ? sentence : `${sentence}.`;
}
