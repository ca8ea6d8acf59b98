import { useState } from "react";
import { type Outcome, outcomeOf } from "../errors/outcome.ts";

export interface Said {
  action: string;
  ok: boolean;
  text: string;
}

/** One action on a team at a time, and in words what came of the last one. */
export function useTeamActions() {
  const [busy, setBusy] = useState<string>();
  const [said, setSaid] = useState<Said>();
  const act = async <Fields extends { message: string }>(
    action: string,
    call: () => Promise<Outcome<Fields>>,
  ): Promise<Outcome<Fields>> => {
    setBusy(action);
    setSaid(undefined);
    const outcome = await outcomeOf(call, "That did not work. Try again.");
    setBusy(undefined);
    setSaid({ action, ok: outcome.ok, text: outcome.message });
    return outcome;
  };
  return { busy, said, act };
}
