import type { DeliveryWait } from "@quillmere/schema/delivery.ts";
import { deliveryWaitLine } from "@quillmere/schema/delivery.ts";
import type { SessionReach } from "@quillmere/schema/procedures/session-records.ts";

/** "room": a note for the people in the session, which the agent never sees. */
export type MessageTarget = "agent" | "room";

/** What decides where a message can land. */
export interface ReachFacts {
  /** Native: a run that Quillmere started. Captured: it goes on in its owner's own terminal. */
  sessionKind: "native" | "captured";
  reach: SessionReach;
  agentName: string;
  ownerName?: string | null;
  waitsFor?: DeliveryWait;
  /** A message waits until the owner's terminal is quiet. */
  terminal?: boolean;
  /** Nothing runs the session. */
  isAtRest?: boolean;
  /** Hooks can hand messages over. */
  steerable?: boolean;
  /** The agent has no hooks, wherever it is started. */
  isHookless?: boolean;
  /** Captured from a run that another workspace sent. */
  isCopy?: boolean;
  /** The machine on which a message would start the agent again. */
  wakeOn?: string;
  /** Whoever writes may not steer the agent. */
  isReader?: boolean;
}

export function reachState({ sessionKind, reach, wakeOn, isReader }: ReachFacts) {
  const isDeaf = reach === "none" || isReader === true;
  const wakes = isDeaf && !isReader && sessionKind === "native" && Boolean(wakeOn);
  return { wakes, roomOnly: isDeaf && !wakes };
}

/** Where a message goes: to the room whenever the agent can't hear. */
export function effectiveTarget(facts: ReachFacts, chosen: MessageTarget): MessageTarget {
  return reachState(facts).roomOnly ? "room" : chosen;
}

export function sessionComposerPlaceholder(facts: ReachFacts, chosen: MessageTarget): string {
  return effectiveTarget(facts, chosen) === "agent" ? "Message the agent" : "Note for the room";
}

/** What a message will do right now. `isOwnLine`: too long to stand beside the choice. */
export interface ReachLine {
  text: string;
  isOwnLine?: boolean;
}

export function reachLine(facts: ReachFacts, chosen: MessageTarget): ReachLine {
  const { agentName, reach, wakeOn } = facts;
  const { wakes, roomOnly } = reachState(facts);
  if (roomOnly) return { text: roomOnlyLine(facts), isOwnLine: true };
  if (chosen === "room") return { text: "the agent won’t see this" };
  if (wakes) {
    const text = `Nothing is running this session. Sending this starts ${agentName} again on ${wakeOn}, and it reads this first.`;
    return { text, isOwnLine: true };
  }
  if (reach === "queue") return { text: `${agentName} hears this right away, even mid-turn` };
  const picksUp = `${agentName} picks this up when its current turn ends`;
  if (facts.sessionKind === "native") return { text: picksUp };
  return { text: boundaryLine(facts), isOwnLine: true };
}

function boundaryLine({ agentName, ownerName, waitsFor, terminal }: ReachFacts): string {
  const noStop = "there is no hard stop from here.";
  if (waitsFor === "next_tool_call") {
    return `${deliveryWaitLine(waitsFor, { agentName })}. It waits in a queue until then, and ${noStop}`;
  }
  if (terminal) {
    const whose = ownerName ? `${ownerName}’s` : "its owner’s";
    return `${agentName} gets this as soon as ${whose} terminal is quiet: between turns, while nobody is typing there. It waits in a queue until then, and ${noStop}`;
  }
  const owner = ownerName || "Its owner";
  return `${agentName} picks this up when its current turn ends, and it waits in a queue until then. ${owner}’s keyboard is the only one in that terminal, and ${noStop}`;
}

function roomOnlyLine(facts: ReachFacts): string {
  const { sessionKind, agentName, isAtRest, steerable, isHookless, isCopy, isReader, ownerName } =
    facts;
  if (isReader) {
    const starter = ownerName || "the person who started this session";
    return `${agentName} won’t see this: only ${starter}, and people they let in, can steer it. Your note stays here for the room.`;
  }
  const isOver = isAtRest && !isCopy && !steerable;
  if (sessionKind === "native" || isOver) {
    return `${agentName} can’t hear this: nothing is running this session right now, so nothing will pick it up. Your note stays here for the room.`;
  }
  const logged = "Notes here go to the room, attributed and logged.";
  if (isCopy) {
    return `${agentName} can’t hear this. It was started from another workspace, and only messages and answers from there reach it. ${logged}`;
  }
  if (isHookless) {
    return `${agentName} can’t hear this. It runs in its owner’s own terminal, and Quillmere can’t reach it there. ${logged}`;
  }
  return steerable
    ? `${agentName} can’t hear this right now. Its hooks hand messages over at the end of a turn, and nothing is running in that terminal. ${logged}`
    : `${agentName} can’t hear this. It runs in its owner’s own terminal, and Quillmere can’t reach it there: Quillmere isn’t on in that folder, or the agent was started from a terminal opened before it was. ${logged} Once Quillmere is on in that folder, teammates can reach the agent even while it sits idle.`;
}
