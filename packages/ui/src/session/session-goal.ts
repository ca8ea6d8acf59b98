import type { SessionRecord } from "@quillmere/schema/procedures/session-records.ts";
import { sessionDisplay } from "../format/text.ts";

const MAX_GOAL = 160;

/** How prompts begin that instruct an agent at length. */
const WALLS = [
  /^(?:you are|you're|you will be|quick task|please )/i,
  /^i'?m /i,
  /^your (?:task|job|goal|mission)/i,
  /^small,? sharp task/i,
  /^<[a-z_-]+\b/i,
  /^#{1,6}\s/,
];

/** What a session set out to do, when its title does not say it already. */
export function sessionGoal(attributes: Readonly<Record<string, unknown>>): string | undefined {
  const { title, goal } = sessionDisplay(attributes);
  if (!goal || goal.startsWith(title.replace(/…$/, ""))) return undefined;
  const text = goal.trim();
  const isWall = text.length > MAX_GOAL || WALLS.some((wall) => wall.test(text));
  return isWall ? undefined : goal;
}

/** What a run says that ended on an error. */
export function runStoppedLine(run: SessionRecord["run"] | undefined): string | undefined {
  const { reason, detail } = run?.ended ?? {};
  return reason === "error" && detail ? `The run stopped: ${detail}` : undefined;
}
