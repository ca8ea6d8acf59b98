type Facts = readonly (readonly [term: string, value: string])[];

/** What the person should know of Local before they choose it. */
export const localFacts = (computer: string, machine?: "local" | "hosted"): Facts => [
  ["Where it lives", `Sessions and memories stay on this ${computer}.`],
  ["Who can see it", "Only you. You can share a repository through its git later."],
  ["Account", "None needed."],
  ...whatMoves(
    machine === "hosted",
    `Every session on this ${computer}, running ones too, goes to Local from now on. Your hosted workspace keeps what it has and shows they moved.`,
  ),
];

export const cloudFacts = (computer: string, machine?: "local" | "hosted"): Facts => [
  ["Where it lives", "Sessions and memories are stored in your team's workspace on our servers."],
  ["Who can see it", "Your workspace. Any session can be made private."],
  ["Account", "Yes, by invitation for now."],
  ...whatMoves(
    machine === "local",
    `Choosing this and adding a repository moves this ${computer}'s sessions to your workspace. Your Local store stays here.`,
  ),
];

const whatMoves = (isMoving: boolean, words: string): Facts =>
  isMoving ? [["What moves", words]] : [];
