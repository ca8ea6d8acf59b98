import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { canStartDisplay, startDisplay } from "./test-display.ts";
import { inPage, startTestHost } from "./test-host.ts";
import { eventually, PATIENCE_MS } from "./test-wait.ts";

vi.setConfig({ testTimeout: 2 * PATIENCE_MS, hookTimeout: PATIENCE_MS });

const env = { PATH: process.env.PATH, HOME: "/tmp/qm-no-home" };

describe.skipIf(!canStartDisplay(env))("on a screen", () => {
  let display: Awaited<ReturnType<typeof startDisplay>>;
  let host: Awaited<ReturnType<typeof startTestHost>>;
  beforeAll(async () => {
    display = await startDisplay(env);
    host = await startTestHost({ env: display.env, unseen: false });
  });
  afterAll(async () => {
    await host?.stop();
    await display?.stop();
  });

  const press = (...keys: string[]) => display.answerOf("xdotool", "key", ...keys);

  async function openWindow() {
    const window = await host.openWindow({
      titleRow: { height: 40, background: "#f5f6f7", symbols: "#4a4c52" },
      background: "#f5f6f7",
    });
    await inPage(
      window,
      `() => {
        document.body.innerHTML = "<textarea>harbour</textarea>";
        document.querySelector("textarea").focus();
      }`,
    );
    window.show();
    await eventually(() => expect(host.windows.focused()).toBe(window));
    return window;
  }

  test("menu items edit the text that has the focus", async () => {
    host.menu.setApplicationMenu([
      { label: "Edit", items: [{ does: "select-all" }, { does: "cut" }, { does: "paste" }] },
    ]);
    const window = await openWindow();
    const text = () => inPage(window, `() => document.querySelector("textarea").value`);
    const choose = (letter: string) => press("alt", "Down", "Right", letter, "Return");
    await choose("s");
    await choose("c");
    await eventually(async () => expect(await text()).toBe(""));
    await choose("p");
    await choose("p");
    await eventually(async () => expect(await text()).toBe("harbourharbour"));
    window.close();
  });

  test("a question has a window of its own, which is none of the app's", async () => {
    const parent = await openWindow();
    const answer = host.dialogs.ask({
      kind: "question",
      message: "Quit?",
      buttons: ["Quit", "Cancel"],
      defaultButton: 0,
      closeButton: 1,
      parent,
    });
    await eventually(async () => expect(await display.shownWindows()).toHaveLength(2));
    expect(host.windows.all()).toEqual([parent]);
    await eventually(async () => {
      expect(await display.answerOf("xdotool", "getactivewindow", "getwindowname")).toBe(
        "Quillmere",
      );
      expect(host.windows.focused()).not.toBe(parent);
    });
    await press("Escape");
    expect(await answer).toBe(1);
    await eventually(async () => expect(await display.shownWindows()).toHaveLength(1));
    parent.close();
  });
});
