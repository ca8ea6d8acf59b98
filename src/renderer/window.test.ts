// biome-ignore-start lint/style/noRestrictedImports: the real app, tool and daemon run beside the test
import { MadePerson } from "@quillmere/cli/test-person.ts";
import { browserOf, processesWith } from "@quillmere/desktop-host/test-processes.ts";
import { eventually, PATIENCE_MS } from "@quillmere/desktop-host/test-wait.ts";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildApp } from "../../scripts/build.ts";
import { TestApp } from "../main/test-app/test-app.ts";
// biome-ignore-end lint/style/noRestrictedImports: see above
import type { Bridge } from "../shared/bridge.ts";

/** The bridge of the page that the functions below run in. */
declare const quillmere: Bridge;

vi.setConfig({ testTimeout: 4 * PATIENCE_MS, hookTimeout: 4 * PATIENCE_MS });

const ada = new MadePerson();
const { home } = ada.computer;
/** The one that runs now; each test finds it as the last one left it. */
let app: TestApp | undefined;
beforeAll(async () => {
  await buildApp();
  expect((await ada.run(["enable", "--local"])).status).toBe(0);
});
afterAll(async () => {
  app?.process.kill("SIGKILL");
  await isOver();
  await ada.leave();
});

const isOver = () => eventually(() => expect(processesWith(`--user-data-dir=${home}`)).toEqual([]));

function openApp(): TestApp {
  app ??= new TestApp(ada.env);
  return app;
}

test("words that were typed and choices outlive a crash of the browser", async () => {
  const crashing = openApp();
  const showsMore = () => openApp().inPage("() => document.body.innerText.includes('Projects')");
  await eventually(() => crashing.inPage(`() => (${clickOn})("button", "More")`));
  expect(await showsMore()).toBe(true);
  await eventually(() => crashing.inPage(`() => (${writePrompt})("Half a thought")`));
  await eventually(async () =>
    expect(await crashing.inPage(`${writtenToDisk}`)).toContain("Half a"),
  );
  process.kill(browserOf(home), "SIGKILL");
  crashing.process.kill("SIGKILL");
  await isOver();

  app = undefined;
  await eventually(async () =>
    expect(await openApp().inPage(`() => (${writePrompt})("")`)).toBe("Half a thought"),
  );
  expect(await showsMore()).toBe(true);
  const window = new TestWindow(openApp);
  await window.press("KeyW");
  await eventually(async () => expect(await window.tabs()).not.toContain("New session"));
});

test("tabs are opened, pinned, moved and closed, and come back with the next start", async () => {
  const session = ada.newSession();
  const title = "Store the prices of the lighthouse shop in cents";
  session.says(title);
  session.answers("Done.");

  const window = new TestWindow(openApp);
  const shows = (tabs: string) => eventually(async () => expect(await window.tabs()).toBe(tabs));
  await shows("");
  await window.openTab("inb", "Inbox");
  await window.openTab("know", "Knowledge");
  await window.openTab("iss", "Issues");
  await shows("Inbox, Knowledge, Issues*");
  await window.chooseOnTab("Knowledge", "Pin tab");
  await shows("!Knowledge, Inbox, Issues*");
  await window.dragTab("Issues", "Inbox");
  await shows("!Knowledge, Issues*, Inbox");

  await eventually(async () => expect(await window.finds("lighthouse")).toBe(true));
  await window.openTab("lighthouse", "lighthouse shop");
  await shows(`!Knowledge, Issues, ${title}*, Inbox`);
  await window.press("KeyW");
  await shows("!Knowledge, Issues, Inbox*");

  const ending = openApp();
  ending.quit();
  expect(await ending.ended()).toBe(0);
  app = undefined;
  await shows("!Knowledge, Issues, Inbox*");
});

/** Works in the real app's window as a person does. */
class TestWindow {
  readonly #app: () => TestApp;

  constructor(app: () => TestApp) {
    this.#app = app;
  }

  /** The open tabs by name: "!" before a pinned one, "*" behind the active one. */
  tabs(): Promise<unknown> {
    return this.#run(readTabs);
  }

  /** Presses a key with Control, by its place on the keyboard. */
  async press(code: string): Promise<void> {
    await this.#run(pressKey, code);
  }

  /** Whether the backend's search knows the words by now. */
  finds(words: string): Promise<unknown> {
    return this.#run(searchFinds, words);
  }

  /** Opens the palette for a new tab, writes into it and takes the row that says `choice`. */
  async openTab(words: string, choice: string): Promise<void> {
    await this.press("KeyT");
    await eventually(() => this.#run(writeInPalette, words));
    await eventually(() => this.#run(clickOn, "[role=option]", choice));
  }

  /** Chooses from the menu that a right click on a tab opens. */
  async chooseOnTab(tab: string, entry: string): Promise<void> {
    await this.#run(openTabMenu, tab);
    await eventually(() => this.#run(clickOn, "[role=menuitem]", entry));
  }

  async dragTab(tab: string, before: string): Promise<void> {
    await this.#run(dragTab, tab, before);
  }

  /** The function is sent as text: it may use nothing but its arguments. */
  #run<Words extends string[]>(work: (...words: Words) => unknown, ...words: Words) {
    return this.#app().inPage(`() => (${work})(...${JSON.stringify(words)})`);
  }
}

function readTabs(): string {
  const strip = document.querySelector("nav[aria-label='Open tabs']");
  if (!strip) throw new Error("The window has no tabs yet.");
  const names = [...strip.querySelectorAll("[draggable]")].map((tab) => {
    const [open, close] = tab.querySelectorAll("button");
    const mark = open?.hasAttribute("aria-current") ? "*" : "";
    return `${close ? "" : "!"}${open?.getAttribute("aria-label")}${mark}`;
  });
  return names.join(", ");
}

function pressKey(code: string): void {
  const press = { code, ctrlKey: true, bubbles: true, cancelable: true };
  (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent("keydown", press));
}

async function searchFinds(query: string): Promise<boolean> {
  const answer = await quillmere.api.query("search.universal", { query, limit: 1 });
  return answer.ok && JSON.stringify(answer.data) !== "[]";
}

function writeInPalette(words: string): void {
  const field = document.querySelector<HTMLElement>("[role=combobox]");
  if (!field || field !== document.activeElement) throw new Error("The palette has no focus.");
  document.execCommand("insertText", false, words);
}

function clickOn(elements: string, words: string): void {
  const all = document.querySelectorAll<HTMLElement>(elements);
  const found = [...all].find((one) => one.textContent?.includes(words));
  if (!found) throw new Error(`No ${elements} says "${words}".`);
  found.click();
}

function openTabMenu(name: string): void {
  const tab = document.querySelector(`[draggable] [aria-label='${name}']`);
  tab?.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }));
}

async function dragTab(name: string, before: string): Promise<void> {
  const drag = { bubbles: true, cancelable: true, dataTransfer: new DataTransfer() };
  const step = async (event: string, tab: string) => {
    const place = document.querySelector(`[draggable]:has([aria-label='${tab}'])`);
    place?.dispatchEvent(new DragEvent(event, drag));
    await new Promise((resolve) => setTimeout(resolve));
  };
  await step("dragstart", name);
  await step("dragover", before);
  await step("drop", before);
}

/** Opens New session and types there; answers what stands in the box. Runs in the page. */
function writePrompt(words: string): string {
  const find = () => document.querySelector<HTMLTextAreaElement>("[aria-label=Prompt]");
  const press = { code: "KeyN", ctrlKey: true, bubbles: true, cancelable: true };
  if (!find()) document.body.dispatchEvent(new KeyboardEvent("keydown", press));
  const box = find();
  if (!box) throw new Error("New session is not open yet.");
  box.focus();
  if (words !== "") document.execCommand("insertText", false, words);
  return box.value;
}

/** Runs in the page. */
async function writtenToDisk(): Promise<string> {
  const answerOf = <Value>(request: IDBRequest<Value>) =>
    new Promise<Value>((resolve) => {
      request.onsuccess = () => resolve(request.result);
    });
  const database = await answerOf(indexedDB.open("quillmere.drafts"));
  const drafts = await answerOf(database.transaction("drafts").objectStore("drafts").getAll());
  database.close();
  return JSON.stringify(drafts);
}
