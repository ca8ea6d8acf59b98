/** A name's letters in its circle. */
export function initials(name: string | null | undefined): string {
  const words = name?.trim().split(/\s+/).filter(Boolean) ?? [];
  const [first, last] = [words[0], words.at(-1)];
  if (!first || !last) return "?";
  const letters =
    words.length === 1 ? [...first].slice(0, 2).join("") : firstOf(first) + firstOf(last);
  return letters.toUpperCase();
}

function firstOf(word: string): string {
  return [...word][0] ?? "";
}

/** One of twelve hues, 30 degrees apart, the same for a name wherever it stands. */
export function personHue(name: string | null | undefined): number {
  if (!name) return 265;
  let hash = 0;
  for (const character of name.trim().toLowerCase()) {
    hash = (hash * 31 + (character.codePointAt(0) ?? 0)) % 2 ** 32;
  }
  return (hash % 12) * 30 + 15;
}

/** A circle's ground and the ink that reads on it in both themes. */
export function personSwatch(hue: number): { ground: string; ink: string } {
  return { ground: `oklch(0.7 0.15 ${hue})`, ink: `oklch(0.2 0.03 ${hue})` };
}
