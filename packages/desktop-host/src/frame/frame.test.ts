import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { ScriptedDialogs } from "../dialogs/scripted-dialogs.ts";
import type { MenuItem, RightClick } from "../host.ts";
import { startTestBrowser } from "../test-page.ts";
import { eventually, PATIENCE_MS } from "../test-wait.ts";
import { FakeWindows } from "../test-windows.ts";
import { Frames } from "./frame.ts";
import { MenuActions } from "./menu-actions.ts";
import type { Platform } from "./menu-keys.ts";
import { Spelling } from "./spelling.ts";

let browser: Awaited<ReturnType<typeof startTestBrowser>>;
beforeAll(async () => {
  browser = await startTestBrowser(process.env);
});
afterEach(() => browser.closePages());
afterAll(() => browser?.stop());

const TITLE_ROW = { height: 40, background: "#f5f6f7", symbols: "#4a4c52" };

/** A page with a title row, which notes what it sees of keys and clicks. */
const PAGE = `
<style>
  body { margin: 0 }
  header { height: 40px; app-region: drag }
  header button { app-region: no-drag; width: 40px; height: 40px }
  textarea { display: block; width: 300px; height: 100px; font: 20px monospace }
</style>
<header><button>New</button></header>
<textarea>seperate</textarea>
<script>
  document.querySelector("textarea").focus();
  window.seen = [];
  for (const type of ["keydown", "click"]) {
    addEventListener(type, (event) => {
      const entry = [event.code ?? event.target.tagName];
      seen.push(entry);
      setTimeout(() => entry.push(event.defaultPrevented ? "prevented" : "free"));
    });
  }
</script>`;

async function open(menu: MenuItem[], html = PAGE, platform: Platform = "linux") {
  const windows = new FakeWindows("/app");
  const window = windows.create({
    page: "index.html",
    title: "",
    width: 800,
    height: 600,
    background: "",
  });
  const actions = new MenuActions({
    name: "Quillmere",
    version: "1.0.0",
    platform,
    dialogs: new ScriptedDialogs([], () => {}),
    quit: () => {},
    inspect: () => {},
    changeApps: () => {},
  });
  const frames = new Frames({
    platform,
    spelling: new Spelling(() => "/dev/null", PATIENCE_MS),
    run: (item, from) => actions.run(item, from),
  });
  frames.setApplicationMenu(menu);
  const moves: string[] = [];
  const page = await browser.openPage(html, (session) =>
    frames.attach(session, {
      window,
      ownFrame: true,
      titleRow: TITLE_ROW,
      startDrag: () => moves.push("drag"),
      startResize: (edge) => moves.push(edge),
      rightClick: (spot) => window.rightClick(spot),
    }),
  );
  const read = (expression: string) => page.page.call("", `() => ${expression}`);
  const seen = () => read("window.seen");
  const text = () => read("document.querySelector('textarea').value");
  /** What a screen reader finds: the page itself can't look into what the host draws. */
  const shown = async (kind: "menuitem" | "button") => {
    const { nodes } = await page.page.devtools.send("Accessibility.getFullAXTree");
    return nodes.filter(({ role }) => role?.value === kind).map(({ name }) => name?.value);
  };
  return { ...page, window, moves, read, seen, shown, text };
}

test("Alt opens the menu, its keys choose, and the page sees none of them", async () => {
  const settings = vi.fn();
  const { press, read, seen, shown } = await open([
    { label: "File", items: [{ label: "New Session" }] },
    {
      label: "View",
      items: [
        { label: "Home", enabled: false },
        { kind: "separator" },
        { label: "Sessions", click: settings },
      ],
    },
  ]);
  await press("AltLeft");
  await eventually(async () => expect(await shown("menuitem")).toEqual(["File", "View"]));
  await press("KeyV");
  await press("ArrowRight");
  await press("Enter");
  await eventually(() => expect(settings).toHaveBeenCalledOnce());
  await eventually(async () => expect(await seen()).toEqual([["AltLeft", "free"]]));
  expect(await read("document.activeElement.tagName")).toBe("TEXTAREA");
});

test("menu items edit the text that has the focus", async () => {
  const { press, shown, text } = await open([
    { does: "select-all" },
    { does: "cut" },
    { does: "paste" },
  ]);
  const choose = async (letter: string) => {
    await press("AltLeft");
    await eventually(async () => expect(await shown("menuitem")).toHaveLength(3));
    await press(letter);
    await press("Enter");
  };
  await choose("KeyS");
  await choose("KeyC");
  await eventually(async () => expect(await text()).toBe(""));
  await choose("KeyP");
  await choose("KeyP");
  await eventually(async () => expect(await text()).toBe("seperateseperate"));
});

test("Undo and Redo also reach a page that keeps its own steps", async () => {
  const { press, read, shown } = await open(
    [{ does: "undo" }, { does: "redo" }],
    `<textarea></textarea><script>
      window.steps = [];
      document.querySelector("textarea").focus();
      onkeydown = ({ key, ctrlKey, shiftKey }) => {
        if (ctrlKey && key === "z") steps.push(shiftKey ? "forth" : "back");
      };
    </script>`,
  );
  const choose = async (letter: string) => {
    await press("AltLeft");
    await eventually(async () => expect(await shown("menuitem")).toHaveLength(2));
    await press(letter);
    await press("Enter");
  };
  await choose("KeyU");
  // The keys that the menu sends to the page would else come in between the next ones.
  await eventually(async () => expect(await read("steps")).toEqual(["back"]));
  await choose("KeyR");
  await eventually(async () => expect(await read("steps")).toEqual(["back", "forth"]));
});

test("a registered key runs its item, a shown one goes to the page, the browser gets neither", async () => {
  const [newSession, newTab] = [vi.fn(), vi.fn()];
  const { press, seen, text } = await open([
    { label: "New Session", key: "CmdOrCtrl+N", click: newSession },
    { label: "New Tab", key: "CmdOrCtrl+T", keyIs: "shown", click: newTab },
  ]);
  await press("KeyN", "ctrl");
  await press("KeyN", "ctrl", "shift");
  await press("KeyT", "ctrl");
  await press("Delete", "ctrl", "shift");
  await press("KeyA", "ctrl");
  await press("KeyB");
  await eventually(() => expect(newSession).toHaveBeenCalledOnce());
  expect(newTab).not.toHaveBeenCalled();
  await eventually(async () =>
    expect(await seen()).toEqual([
      ["KeyN", "prevented"],
      ["KeyT", "prevented"],
      ["Delete", "prevented"],
      ["KeyA", "free"],
      ["KeyB", "free"],
    ]),
  );
  expect(await text()).toBe("b");
});

test("on a Mac the browser hides the app and fills the screen, but opens no tab", async () => {
  const menu: MenuItem[] = [{ does: "mac-hide" }, { does: "minimize" }, { does: "full-screen" }];
  const { press, seen } = await open(menu, PAGE, "darwin");
  await press("KeyH", "meta");
  await press("KeyH", "meta", "alt");
  await press("KeyM", "meta");
  await press("KeyF", "meta", "ctrl");
  await press("KeyT", "meta");
  await eventually(async () =>
    expect(await seen()).toEqual([
      ["KeyH", "free"],
      ["KeyH", "free"],
      ["KeyM", "free"],
      ["KeyF", "free"],
      ["KeyT", "prevented"],
    ]),
  );
});

test("on a French keyboard the letters on the keys count", async () => {
  const [quit, closeTab] = [vi.fn(), vi.fn()];
  const { press, seen, text } = await open([
    { label: "Quit", key: "CmdOrCtrl+Q", click: quit },
    { label: "Close Tab", key: "CmdOrCtrl+W", click: closeTab },
  ]);
  await press("KeyQ=a", "ctrl");
  await press("KeyW=z", "ctrl");
  await press("KeyZ=w", "ctrl");
  await eventually(() => expect(closeTab).toHaveBeenCalledOnce());
  await press("KeyX");
  expect(quit).not.toHaveBeenCalled();
  await eventually(async () =>
    expect(await seen()).toEqual([
      ["KeyQ", "free"],
      ["KeyW", "free"],
      ["KeyX", "free"],
    ]),
  );
  expect(await text()).toBe("x");
});

test("the wheel scrolls, and never zooms past the menu's steps", async () => {
  const { read } = await open([]);
  const isPrevented = (keyType: string) =>
    read(`{
      dispatchEvent(new KeyboardEvent("${keyType}", { key: "Control", code: "ControlLeft" }));
      return !dispatchEvent(new WheelEvent("wheel", { ctrlKey: true, cancelable: true }));
    }`);
  expect(await isPrevented("keydown")).toBe(true);
  expect(await isPrevented("keyup")).toBe(false);
});

test("the page finds nothing of the host's drawing", async () => {
  const { read } = await open([]);
  const reach = "[...document.documentElement.children].map((each) => each.shadowRoot)";
  await eventually(async () => expect(await read(reach)).toEqual([null, null, null]));
  expect(await read("[typeof window.frame, typeof window.tellFrame]")).toEqual([
    "undefined",
    "undefined",
  ]);
});

test("a right-click corrects a word, as a step that can be undone", async () => {
  const { click, press, shown, text, window } = await open([]);
  const spots: RightClick[] = [];
  window.onRightClick((spot) => {
    spots.push(spot);
    const words = spot.suggestions.map((word) => ({
      label: word,
      click: () => spot.replaceWord(word),
    }));
    return [...words, { does: "undo" }];
  });
  await click(30, 55, "right");
  await eventually(() => expect(spots).toHaveLength(1));
  expect(spots[0]).toMatchObject({ editable: true, misspelled: "seperate", can: { paste: true } });
  await eventually(async () =>
    expect(await shown("menuitem")).toEqual(["separate", "Undo Ctrl+Z"]),
  );
  await press("ArrowDown");
  await press("Enter");
  await eventually(async () => expect(await text()).toBe("separate"));

  await click(30, 55, "right");
  await eventually(async () => expect(await shown("menuitem")).toEqual(["Undo Ctrl+Z"]));
  await press("KeyU");
  await press("Enter");
  await eventually(async () => expect(await text()).toBe("seperate"));
});

test("a page that draws its own menu gets no second one", async () => {
  const { click, window, read } = await open(
    [],
    `<p>Text</p><script>
      document.onclick = () => { window.clicked = true };
      document.oncontextmenu = (event) => event.preventDefault();
    </script>`,
  );
  const build = vi.fn(() => []);
  window.onRightClick(build);
  await click(20, 20, "right");
  await click(20, 60);
  await eventually(async () => expect(await read("window.clicked")).toBe(true));
  expect(build).not.toHaveBeenCalled();
});

test("a file can be dropped where the page takes it, and nowhere else", async () => {
  const { page, read } = await open(
    [],
    `<div style="height: 100px">Drop here</div><script>
      document.querySelector("div").ondragover = (event) => event.preventDefault();
      document.body.style.height = "500px";
      document.ondragover = (event) => setTimeout((transfer) => {
        window.effects = [...(window.effects ?? []), transfer.dropEffect];
      }, 0, event.dataTransfer);
    </script>`,
  );
  const data = { items: [], files: ["/etc/hostname"], dragOperationsMask: 1 };
  for (const y of [50, 300]) {
    for (const type of ["dragEnter", "dragOver"] as const) {
      await page.devtools.send("Input.dispatchDragEvent", { type, x: 50, y, data });
    }
  }
  await eventually(async () => expect(await read("window.effects")).toEqual(["copy", "none"]));
});

test("the title row drags the window, its buttons work, and the edges resize", async () => {
  const { click, moves, seen, shown, window } = await open([]);
  await click(300, 20);
  await click(20, 20);
  await eventually(async () => expect(await seen()).toEqual([["BUTTON", "free"]]));
  expect(moves).toEqual(["drag"]);
  await click(1, 300);
  await click(799, 2);
  await eventually(() => expect(moves).toEqual(["drag", "w", "ne"]));

  await click(300, 20, "left", 2);
  await eventually(async () => expect(await shown("button")).toContain("Restore"));
  expect(window.state.maximized).toBe(true);
  await click(1, 300);
  await click(745, 20);
  await eventually(() => expect(window.state.maximized).toBe(false));
  expect(moves).toHaveLength(3);
  await click(782, 20);
  await eventually(() => expect(window.state.destroyed).toBe(true));
});
