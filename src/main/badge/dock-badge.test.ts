import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { expect, test } from "vitest";
import { dockBadge, dotBitmap } from "./dock-badge.ts";

test("the dock shows a whole number, and keeps it when another value is refused", () => {
  const host = new FakeDesktopHost();
  const setBadge = dockBadge(host);
  setBadge(9_999);
  for (const value of [10_000, -1, 2.5, "3", undefined]) {
    expect(() => setBadge(value)).toThrow("A badge is a whole number from 0 to 9999.");
  }
  expect(host.system.badge).toBe(9_999);
});

test("on Windows a dot lies over the taskbar button while something needs the person", () => {
  const host = new FakeDesktopHost();
  host.system.facts = { ...host.system.facts, platform: "win32" };
  const options = { page: "index.html", title: "", width: 800, height: 600, background: "" };
  const window = host.windows.create(options);
  const setBadge = dockBadge(host);
  setBadge(3);
  expect(window.overlay).toMatchObject({ description: "3 need you" });
  expect(window.overlay?.picture).toHaveLength(16 * 16 * 4);
  setBadge(0);
  expect(window.overlay).toEqual({ picture: null, description: "" });
});

test("the dot is red, round and soft at its edge", () => {
  const dot = dotBitmap();
  const pixel = (x: number, y: number) => [...dot.subarray((y * 16 + x) * 4, (y * 16 + x) * 4 + 4)];
  expect(pixel(0, 0)).toEqual([59, 59, 217, 0]);
  expect(pixel(7, 7)).toEqual([59, 59, 217, 255]);
  expect(pixel(8, 8)).toEqual([59, 59, 217, 255]);
  expect(pixel(5, 1)[3]).toBeGreaterThan(0);
  expect(pixel(5, 1)[3]).toBeLessThan(255);
});
