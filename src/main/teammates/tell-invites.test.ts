import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import type { Route } from "@quillmere/schema/places.ts";
import { expect, test, vi } from "vitest";
import type { InviteNotice } from "./session-invites-service.ts";
import { tellInvites } from "./tell-invites.ts";

test("in a team a new invitation is told within seconds, and a click opens the session", async () => {
  vi.useFakeTimers();
  const host = new FakeDesktopHost();
  const invite = {
    inviteId: "i",
    sessionId: "s",
    owner: "ana",
    title: "Ana invited you",
    body: "Click",
  };
  let waiting: InviteNotice[] = [invite];
  let isInTeam = false;
  const opened: Route[] = [];
  const service = {
    fresh: async () => waiting.splice(0),
    open: async ({ owner, sessionId: id }: InviteNotice): Promise<Route> =>
      owner ? { kind: "shared-session", owner, id } : { kind: "sessions" },
  };
  tellInvites({
    invites: service,
    notifications: host.notifications,
    openRoute: (route) => opened.push(route),
    hasTeam: () => isInTeam,
  });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(waiting).toHaveLength(1); // nobody asked
  isInTeam = true;
  await vi.advanceTimersByTimeAsync(5_000);
  waiting = [];
  await vi.advanceTimersByTimeAsync(5_000);
  expect(host.notifications.shown).toMatchObject([{ title: "Ana invited you", body: "Click" }]);
  host.notifications.shown[0]?.click?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(opened).toEqual([{ kind: "shared-session", owner: "ana", id: "s" }]);
  vi.useRealTimers();
});
