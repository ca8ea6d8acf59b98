import { joinNames } from "@quillmere/schema/words.ts";
import type { MessageTarget } from "@quillmere/ui/conversation/steering/composer-target.ts";
import { useRef } from "react";

type Send = (text: string, target?: MessageTarget, presentAtConfirm?: string[]) => Promise<unknown>;

/**
 * Sends what is written, but for the first "/clear" in a session with others: it takes the agent's context from
 * all of them, so their names come first.
 */
export function useConfirmedClear(others: string[], send: Send): Send {
  const shown = useRef<string>(undefined);
  return async (text, target) => {
    const isClear = text.trim() === "/clear" && target !== "room";
    if (!isClear || others.length === 0) return send(text, target);
    const names = joinNames(others);
    if (shown.current !== names) {
      shown.current = names;
      const are = others.length === 1 ? "is" : "are";
      throw new Error(
        `${names} ${are} in this session too. Send it again to start the agent's context fresh for everyone.`,
      );
    }
    shown.current = undefined;
    return send(text, target, others);
  };
}
