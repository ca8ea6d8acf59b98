import { LocalTeamError } from "@quillmere/api-client/daemon-actions.ts";
import { sentenceOf } from "@quillmere/schema/words.ts";

/** Why a teammate's session could not be joined, as a sentence for the person. */
export function joinRefusal(
  { name, sessionId }: { name: string; sessionId: string },
  error: unknown,
): Error {
  const reason = sentenceOf(error);
  const isSilent = error instanceof LocalTeamError && error.code === "unreachable";
  const says = (...words: string[]) => words.some((word) => reason.toLowerCase().includes(word));
  return new Error(sentence(), { cause: error });

  function sentence(): string {
    if (says("offline", "devices is online")) {
      return `${name}'s laptop is offline, so there is nothing to watch right now. It shows here again when they are back.`;
    }
    if (says("did not let you join", "not allowed")) {
      return `${name} has not let you join this session: it is private, or they turned joining off for you with quillmere team watchers. They can let you in with: quillmere team watchers allow <your name> --steer`;
    }
    if (says("not open on its owner", "not live on its owner")) {
      return `${name}'s session has ended on their laptop (it finished or stopped reporting), so there is nothing to join.`;
    }
    if (says("did not answer in time") || (isSilent && says("timed out"))) {
      return `${name}'s laptop did not answer the join. Live join may be off there, or their Quillmere too old for it: ask ${name} to run quillmere update, then try again.`;
    }
    // The page offers the command to copy.
    return `Could not join ${name}'s session: ${reason} To follow it in a terminal instead, run: quillmere tui ${sessionId}`;
  }
}
