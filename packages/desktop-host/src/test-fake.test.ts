import { expect, test, vi } from "vitest";
import { FakeDesktopHost } from "./test-fake.ts";

const windowOptions = {
  page: "index.html",
  title: "Quillmere",
  width: 1280,
  height: 820,
  background: "",
};

test("a click and a press run the item, a key that is only shown stays with the page", () => {
  const host = new FakeDesktopHost();
  const newSession = vi.fn();
  const newTab = vi.fn();
  host.menu.setApplicationMenu([
    {
      label: "File",
      items: [
        { label: "New Session", key: "CmdOrCtrl+N", click: newSession },
        { label: "New Tab", key: "CmdOrCtrl+T", keyIs: "shown", click: newTab },
        { label: "Gone", enabled: false },
        { does: "close-window", key: "Shift+CmdOrCtrl+W" },
      ],
    },
  ]);

  host.click("File", "New Session");
  expect(host.press("CmdOrCtrl+N")).toBe(true);
  expect(newSession).toHaveBeenCalledTimes(2);
  expect(host.press("CmdOrCtrl+T")).toBe(false);
  expect(newTab).not.toHaveBeenCalled();
  expect(() => host.click("File", "Gone")).toThrow("disabled");
  expect(() => host.click("File", "Open")).toThrow("New Session, New Tab");

  const window = host.windows.create(windowOptions);
  window.show();
  expect(host.press("CmdOrCtrl+Shift+W")).toBe(true);
  expect(window.state.destroyed).toBe(true);
});

test("a page's request carries its address, and its error reads as pages see it", async () => {
  const host = new FakeDesktopHost({ pages: "/pages" });
  const window = host.windows.create({ ...windowOptions, query: { window: "secondary" } });
  host.windows.answer("who", (from) => ({ url: from.url, own: from.window === window }));
  host.windows.answer("refuse", () => {
    throw new Error("Refused.");
  });

  expect(await window.request("who")).toEqual({
    url: "file:///pages/index.html?window=secondary",
    own: true,
  });
  expect(await window.requestAs("", "who")).toEqual({ url: "", own: true });
  await expect(window.request("refuse")).rejects.toThrow(
    "Error invoking remote method 'refuse': Error: Refused.",
  );
});

test("a window tells of its close while its bounds can still be read, and leaves the list after", () => {
  const host = new FakeDesktopHost();
  const window = host.windows.create(windowOptions);
  const seen: unknown[] = [];
  window.on("close", () => seen.push([window.state.destroyed, window.bounds().width]));
  window.on("closed", () => seen.push([window.state.destroyed, host.windows.all().length]));
  window.show();
  window.close();
  window.close();
  expect(seen).toEqual([
    [false, 1280],
    [true, 0],
  ]);
  expect(host.windows.focused()).toBeNull();
});

test("dialogs take their answers in order and fail without one", async () => {
  const host = new FakeDesktopHost();
  const question = {
    kind: "question" as const,
    message: "Quit?",
    buttons: ["Quit", "Cancel"],
    defaultButton: 0,
    closeButton: 1,
  };
  host.answerNext({ folders: ["/repo"] });
  host.answerNext({ button: "Cancel" });
  host.answerNext({ button: "Maybe" });
  expect(await host.dialogs.pickFolders({ message: "Choose", several: false })).toEqual(["/repo"]);
  expect(await host.dialogs.ask(question)).toBe(1);
  await expect(host.dialogs.ask(question)).rejects.toThrow("Maybe");
  await expect(host.dialogs.ask(question)).rejects.toThrow(
    'No answer is left for the dialog "Quit?"',
  );
  expect(host.dialogLog[1]).toContain("Quit?");
});

test("a quit passes its gates, an exit does not, and the first status stays", () => {
  const { system } = new FakeDesktopHost();
  const off = system.onQuitRequest(() => false);
  system.quit();
  expect(system.exitStatus).toBeUndefined();
  off();
  system.quit();
  system.exit(1);
  expect(system.exitStatus).toBe(0);
});

test("a theme change is told only when what the app sees changes", () => {
  const { system } = new FakeDesktopHost();
  const changed = vi.fn();
  system.onThemeChange(changed);
  system.changeTheme("dark");
  system.forceTheme("dark");
  system.changeTheme("light");
  expect(changed).toHaveBeenCalledTimes(1);
  expect(system.dark).toBe(true);
});
