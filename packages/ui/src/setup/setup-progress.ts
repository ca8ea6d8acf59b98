/** Every milestone is reached. */
export const DONE = 3;

/** What the set-up says when it gets there, the last milestone first. */
const SIGNS: readonly [milestone: number, sign: RegExp][] = [
  [DONE, /daemon is answering/i],
  [2, /search model/i],
  [1, /quillmere .*~\/\.quillmere\/bin|installed quillmere|already set up|this device is set up/i],
];

/** How many of the three milestones are reached when the set-up prints this line. */
export const setupProgress = (line: string): number =>
  SIGNS.find(([, sign]) => sign.test(line))?.[0] ?? 0;

interface Milestone {
  words: string;
  detail?: string;
}

export function milestones(computer: string, reached: number): Milestone[] {
  const [installed, searches, runs] = [reached >= 1, reached >= 2, reached >= DONE];
  return [
    { words: installed ? "Installed the quillmere command" : "Installing the quillmere command" },
    {
      words: searches ? "Search is ready" : "Getting search ready",
      detail: searches ? `Searches never leave this ${computer}.` : undefined,
    },
    { words: runs ? "Quillmere is running" : "Starting Quillmere in the background" },
  ];
}
