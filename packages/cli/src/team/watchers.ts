import { whyLiveSharingIsOff } from "@quillmere/daemon/team/team-actions.ts";
import type { Command } from "../command.ts";

/** Who may join this person's live sessions: nobody can, while these do not leave the computer. */
export const watchers: Command = async ({ env }) => {
  throw new Error(whyLiveSharingIsOff(env));
};
