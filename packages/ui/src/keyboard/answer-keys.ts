import { isTypingTarget } from "./typing.ts";

/** Marks the buttons that answer a prompt of an agent. */
export const IS_ANSWER = { "data-answer": true };

const ANSWER = "[data-answer]";
const PROMPT = "li, [role='group']";

/**
 * 1, 2 and so on bring the focus to an answer, which Return then gives: of the prompt that the focus is
 * in, else of the first on the page.
 */
export function focusAnswer(event: KeyboardEvent): void {
  const { key, target, altKey, ctrlKey, metaKey } = event;
  if (!/^[1-9]$/.test(key) || altKey || ctrlKey || metaKey || isTypingTarget(target)) return;
  const answers = Array.from(document.querySelectorAll<HTMLElement>(ANSWER));
  const usable = answers.filter((answer) => !answer.closest("[inert]"));
  const own = Map.groupBy(usable, (answer) => answer.closest(PROMPT));
  const focused = Array.from(own.keys()).find((prompt) => prompt?.contains(document.activeElement));
  const answer = own.get(focused ?? usable[0]?.closest(PROMPT) ?? null)?.[Number(key) - 1];
  if (!answer) return;
  event.preventDefault();
  answer.focus();
}
