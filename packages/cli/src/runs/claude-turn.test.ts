import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ClaudeTurn } from "./claude-turn.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test.each([
  { what: "waits until the turn has begun", story: "say a, interrupt, begin, STOP, hear a, end" },
  { what: "in a turn that has begun comes at once", story: "say a, begin, interrupt, STOP" },
  {
    what: "that comes again after more words is for those",
    story:
      "say a, interrupt, say b, interrupt, begin, STOP, begin, hear a, end, begin, STOP, hear b, end",
  },
  {
    what: "that comes again while the first one is heard is for what waits",
    story: "say a, begin, interrupt, STOP, say b, interrupt, begin, hear a, end, begin, STOP",
  },
  {
    what: "that comes twice stops nothing that is said later",
    story: "say a, begin, interrupt, STOP, interrupt, say b, hear a, end, begin, hear b, end",
  },
  {
    what: "that comes twice is over with its turn",
    story: "say a, interrupt, interrupt, begin, STOP, hear a, end, wait, say b, begin",
  },
  {
    what: "does not wait for ever, and leaves the next turn alone",
    story: "say a, interrupt, wait, STOP, begin, end, forget a, wait, say b, begin, end",
  },
  { what: "of a turn that its hook refused is void", story: "say a, interrupt, end, hear a, wait" },
  {
    what: "comes at once where nothing is known of a turn",
    story: "interrupt, STOP, say a, begin",
  },
])("an interruption $what", ({ story }) => {
  const seen: string[] = [];
  const turn = new ClaudeTurn(() => seen.push("STOP"));
  const deeds: Record<string, (id: string) => void> = {
    say: (id) => void turn.say(id),
    hear: (id) => turn.hear(id),
    forget: (id) => turn.forget(id),
    interrupt: () => turn.interrupt(),
    begin: () => turn.begin(),
    end: () => turn.end(),
    wait: () => vi.advanceTimersByTime(60_000),
  };
  for (const step of story.split(", ")) {
    if (step === "STOP") continue;
    seen.push(step);
    const [deed = "", id = ""] = step.split(" ");
    deeds[deed]?.(id);
  }
  expect(seen.join(", ")).toBe(story);
});

test("words count as heard once they are taken up, and never if they are forgotten", async () => {
  const turn = new ClaudeTurn(() => undefined);
  const heard: string[] = [];
  for (const id of ["a", "b", "c"]) void turn.say(id).then((via) => heard.push(`${id}: ${via}`));
  turn.forget("b");
  for (const id of ["c", "b", "a"]) turn.hear(id);
  await vi.advanceTimersByTimeAsync(0);
  expect(heard).toEqual(["c: step", "a: stop"]);
});
