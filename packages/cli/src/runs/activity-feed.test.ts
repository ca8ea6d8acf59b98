import { ActivityBoard } from "@quillmere/backend/live/activity-board.ts";
import {
  ACTIVITY_DRAFT_MAX,
  applyActivityFrame,
  EMPTY_ACTIVITY,
} from "@quillmere/schema/activity.ts";
import { expect, test, vi } from "vitest";
import { ActivityFeed } from "./activity-feed.ts";

const sessionId = "5b0c2f0e-5f5e-4a1c-9c55-3b8a0c9f7d11";
const since = "2026-03-01T09:00:00.000Z";
const status = { state: "writing", since, source: "runtime" } as const;
const waiting = { ...status, state: "waiting" } as const;

test("whoever watches reads along, also when posts are lost and answers grow long", async () => {
  const board = new ActivityBoard();
  let view = EMPTY_ACTIVITY;
  board.subscribe(sessionId, (frame) => {
    view = applyActivityFrame(view, frame);
  });
  let [isAway, lost] = [false, 0];
  const feed = new ActivityFeed(async (news) => {
    if (!isAway) return board.post({ sessionId, ...news });
    lost += 1;
    throw new Error("The backend is away.");
  }, 1);
  const line = "High water comes at noon, low water at six.\n";
  for (let length = 1; length <= 30; length += 1) {
    const text = line.repeat(length * length);
    const draft = { partId: length < 4 ? "a" : "b", text };
    const before = lost;
    isAway = length % 5 === 0;
    feed.show({ status, draft: { ...draft, text: text.slice(0, -9) } });
    feed.show({ status, draft });
    await vi.waitFor(() => {
      if (isAway) expect(lost).toBeGreaterThan(before);
      else expect(tailOf(view.draft?.text ?? "")).toBe(tailOf(text));
    });
  }
  isAway = false;
  feed.show({ status: waiting, draft: null });
  await vi.waitFor(() => expect(view).toEqual({ status: waiting, draft: null }));
});

const tailOf = (text: string) => text.slice(-ACTIVITY_DRAFT_MAX);
