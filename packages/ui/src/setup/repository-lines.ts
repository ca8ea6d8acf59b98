import { plural } from "@quillmere/schema/words.ts";
import type { PickedRepository } from "./inputs.ts";

const DAY_MS = 86_400_000;

/** "41 sessions, last used today". */
export function suggestionLine(
  { sessions = 0, lastUsedAt = 0 }: Pick<PickedRepository, "sessions" | "lastUsedAt">,
  now: number,
): string {
  const days = Math.max(0, Math.floor((now - lastUsedAt) / DAY_MS));
  const earlier = days === 1 ? "yesterday" : `${days} days ago`;
  return `${plural(sessions, "session")}, ${days === 0 ? "last used today" : earlier}`;
}

export const usable = <Choice extends Pick<PickedRepository, "error">>(
  repositories: readonly Choice[],
): Choice[] => repositories.filter(({ error }) => error === null);

/** The repositories with the folders added to them. Each stands there once, and none of `others`. */
export function withNew<Choice extends Pick<PickedRepository, "path">>(
  known: readonly Choice[],
  more: readonly Choice[],
  others: readonly Choice[] = [],
): Choice[] {
  const paths = new Set([...known, ...others].map(({ path }) => path));
  const isNew = ({ path }: Choice) => !paths.has(path) && Boolean(paths.add(path));
  return [...known, ...more.filter(isNew)];
}
