import { expect, test, vi } from "vitest";
import { Listeners } from "./listeners.ts";
import { DesktopNotifications } from "./notifications.ts";

async function start(platform: NodeJS.Platform = "linux") {
  const clicks = new Listeners<[string]>();
  const ids: unknown[] = [];
  const notifications = new DesktopNotifications({
    bus: async () => undefined,
    platform,
    icon: "data:image/png;base64,",
    log: () => {},
  });
  await notifications.start({
    call: async (source, id) => void (source.includes("create") && ids.push(id)),
    on: (_event, listener) => clicks.add(listener),
  });
  return { notifications, ids, click: (id: unknown) => clicks.tell(String(id)) };
}

test("a note with the tag of an earlier one takes its place and its click", async () => {
  const { notifications, ids, click } = await start();
  const [first, second, other] = [vi.fn(), vi.fn(), vi.fn()];
  notifications.show({ title: "One", body: "", tag: "run", click: first });
  notifications.show({ title: "Two", body: "", tag: "run", click: second });
  notifications.show({ title: "Other", body: "", click: other });
  expect(ids[0]).toBe(ids[1]);
  expect(ids[2]).not.toBe(ids[1]);
  click(ids[1]);
  click(ids[1]);
  expect([first, second, other].map(({ mock }) => mock.calls.length)).toEqual([0, 1, 0]);
});

test("a Linux session without a notification service supports none, other systems do", async () => {
  const [linux, mac] = [await start("linux"), await start("darwin")];
  expect([linux.notifications.supported, mac.notifications.supported]).toEqual([false, true]);
});
