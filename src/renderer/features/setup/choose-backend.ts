import { type Outcome, outcomeOf } from "@quillmere/ui/errors/outcome.ts";
import type { Bridge } from "../../../shared/bridge.ts";

/** Shows Local in the window, which starts every screen over. */
export const chooseLocal = ({ shell }: Pick<Bridge, "shell">): Promise<Outcome> =>
  outcomeOf(async () => {
    const { ready, available } = await shell.switchBackend("local");
    return ready || available.local
      ? { ok: true }
      : { ok: false, message: "Local is not available on this computer." };
  }, "Quillmere could not switch just now. Try again.");
