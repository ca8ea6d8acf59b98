import { memoryStorage } from "@quillmere/ui/sessions/test-sessions.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NotificationPolicy } from "./notification-policy.ts";
import { saveNotificationPref } from "./notification-prefs.ts";
import { fromSessionNotice, type PolicyNotice } from "./policy-notice.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const openPolicy = ({ hasFocus = false } = {}) => {
  const storage = memoryStorage();
  const shown: { title: string; body: string; at: number; silent: boolean; click: () => void }[] =
    [];
  const badges: number[] = [];
  const start = Date.now();
  const policy = new NotificationPolicy({
    show: ({ title, body }, click, { silent }) =>
      shown.push({ title, body, at: Date.now() - start, silent, click }),
    storage,
    isMuted: (id) => id === "muted",
    hasFocus: () => hasFocus,
    setBadge: (count) => badges.push(count),
  });
  return { policy, storage, shown, badges, titles: () => shown.map(({ title }) => title) };
};

type SessionKind = Parameters<typeof fromSessionNotice>[0]["kind"];
const news = (kind: SessionKind, sessionId: string) =>
  fromSessionNotice({ kind, sessionId, title: `Session ${sessionId}`, body: "It did." });
const mention: PolicyNotice = {
  kind: "mention",
  title: "Priya mentioned you",
  body: "",
  href: "/inbox",
  tag: "inbox:1",
};

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("questions that come together are one notification, 1.5 s after the first, which opens Home", async () => {
  const { policy, shown } = openPolicy();
  const opened: string[] = [];
  policy.setOpener((href) => opened.push(href));
  policy.push(news("needs-input", "a"));
  await wait(1_000);
  policy.push(news("needs-input", "b"));
  await wait(1_000);
  expect(shown).toMatchObject([
    { title: "2 sessions need you", body: "Session a, Session b", at: 1_500, silent: true },
  ]);
  shown[0]?.click();
  expect(opened).toEqual(["/"]);
});

test("what needs nobody waits three minutes, or for something that does", async () => {
  const { policy, shown } = openPolicy();
  policy.push(news("pr-ready", "a"));
  await wait(179_000);
  expect(shown).toEqual([]);
  await wait(1_000);
  policy.push(news("pr-ready", "b"));
  await wait(60_000);
  policy.push(mention);
  await wait(1_500);
  expect(shown.map(({ title, at }) => [title, at])).toEqual([
    ["Session a", 180_000],
    ["Session b", 241_500],
    ["Priya mentioned you", 241_500],
  ]);
});

test("a long digest counts its kinds and names three", async () => {
  const { policy, shown } = openPolicy();
  for (const id of ["a", "b", "c", "d"]) policy.push(news("pr-ready", id));
  policy.push(news("failed", "e"));
  policy.push({ ...news("pr-ready", "a"), title: "Session a, renamed" });
  await wait(180_000);
  expect(shown).toMatchObject([
    { title: "4 PRs ready, 1 failed", body: "Session b, Session c, Session d, and 2 more" },
  ]);
});

test("nothing is told that is turned off, muted, held by Focus or in view", async () => {
  const { policy, storage, titles } = openPolicy({ hasFocus: true });
  saveNotificationPref(storage, "failed", false);
  policy.setInView("/inbox");
  policy.push(news("stuck", "a"));
  policy.push(news("needs-input", "muted"));
  policy.push(mention);
  await wait(1_500);
  saveNotificationPref(storage, "focus", true);
  policy.setInView(undefined);
  policy.push(news("finished", "b"));
  policy.push({ ...mention, title: "Tomas mentioned you" });
  await wait(180_000);
  expect(titles()).toEqual(["Tomas mentioned you"]);
});

test("the badge is sent when its number changes", () => {
  const { policy, badges } = openPolicy();
  policy.setNeedsYou(0);
  policy.setNeedsYou(2);
  policy.setNeedsYou(2);
  policy.setCollisions(1);
  expect(badges).toEqual([0, 2, 3]);
});
