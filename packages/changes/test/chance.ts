/** Numbers from 0 up to 1 that look random and come again in the next run. */
export function chance(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return state / 2_147_483_648;
  };
}

export function pick<T>(random: () => number, choices: readonly [T, ...T[]]): T {
  return choices[Math.floor(random() * choices.length)] ?? choices[0];
}

/** A list of up to `longest` choices. */
export function someOf<T>(
  random: () => number,
  choices: readonly [T, ...T[]],
  longest: number,
): T[] {
  return Array.from({ length: Math.floor(random() * (longest + 1)) }, () => pick(random, choices));
}
