/*
 * Runs the kit's long thread in a real browser and checks where its rows stand while rows are
 * added, change height or are scrolled. Each test opens the kit afresh, sets something off through
 * the kit's buttons, and then compares distances in pixels. Some helpers run in the test process
 * and ask through locators; others run inside the page, where they can wait frame by frame. Where
 * the position settles over time the tests poll, and where nothing may move they read once.
 */
import type { BrowserContext, Page } from "playwright-core";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openKit } from "../../../scripts/kit-page.ts";

let browser: BrowserContext;
let page: Page;
beforeEach(async () => {
  ({ browser, page } = await openKit("Thread"));
  // A function passed to `evaluate` is sent as source text and loses what it closes over. Adding
  // the source of `measured` as a script makes it a global of the page, which those functions can
  // call.
  await page.addScriptTag({ content: String(measured) });
});
afterEach(() => browser.close());

const thread = () => page.getByRole("region", { name: "A long thread" });
const row = (number: number) => page.locator(`[data-conversation-item="row-${number}"]`);
const press = (name: string) => page.getByRole("button", { name, exact: true }).click();

/** Where a row begins, in px below the thread's upper edge. */
async function topOf(number: number): Promise<number> {
  // A box is null when its element is not visible. The NaN that follows fails each greater or less
  // comparison, so a poll goes on instead of passing too early.
  const [frame, box] = [await thread().boundingBox(), await row(number).boundingBox()];
  return box && frame ? Math.round(box.y - frame.y) : Number.NaN;
}

/** What is left below the view, in px. */
const left = () =>
  thread().evaluate((element) =>
    Math.round(element.scrollHeight - element.scrollTop - element.clientHeight),
  );

/**
 * Waits until the rows in view and 800 px above it are measured: each begins where the one before it ends. The
 * functions that run in the page find it there.
 */
async function measured(element: Element): Promise<void> {
  for (;;) {
    const boxes = [...element.querySelectorAll("li")].map((row) => row.getBoundingClientRect());
    // How far the first rendered row reaches above the view. Without rows it is NaN, which is
    // never `>= 800`, so the loop waits. Callers need at least 800 px of rows above the view, or
    // it does not end.
    const above = element.getBoundingClientRect().top - (boxes[0]?.top ?? Number.NaN);
    // The first row has none before it and counts as a gap of 0. A row that ends at 140 with the
    // next at 140.4 passes; a next one at 150 leaves a gap of 10 and waits another frame.
    const gaps = boxes.map(({ top }, at) => Math.abs(top - (boxes[at - 1]?.bottom ?? top)));
    if (above >= 800 && Math.max(...gaps) < 1) return;
    await new Promise(requestAnimationFrame);
  }
}

/** Only a person's own hand lets go of the end. */
async function turnWheelUp(): Promise<void> {
  // The wheel acts where the mouse is, so the pointer has to be over the thread first.
  await thread().hover();
  await page.mouse.wheel(0, -300);
  await expect.poll(left).toBeGreaterThan(250);
}

/** Scrolls up in steps of 90 px; answers how far the text that is read went with each. */
const scrollUp = (steps: number) =>
  thread().evaluate(async (element, count) => {
    const moves: number[] = [];
    for (let step = 0; step < count; step += 1) {
      const { top } = element.getBoundingClientRect();
      // The first row whose lower edge is below the thread's upper edge: the topmost one still in
      // view, perhaps cut off.
      const read = [...element.querySelectorAll("[data-conversation-item]")].find(
        (one) => one.getBoundingClientRect().bottom > top,
      );
      const before = read?.getBoundingClientRect().top ?? 0;
      element.scrollTop -= 90;
      await measured(element); // with those that came near the view
      // Scrolling up by 90 should push the row down by 90. If a row above turned out 12 px taller
      // and nothing made up for it, this would be 102.
      moves.push(Math.round((read?.getBoundingClientRect().top ?? 0) - before));
    }
    return moves;
  }, steps);

test("a thread of 100,000 rows follows its end, also when older rows come at the same time", async () => {
  await expect.poll(left).toBe(0);
  // Few of the rows are in the document at one time.
  expect(await page.locator("[data-conversation-item]").count()).toBeLessThan(100);
  await press("New row");
  await expect.poll(() => row(100_000).isVisible()).toBe(true);
  await press("Older rows and a new one");
  await expect.poll(() => row(100_001).isVisible()).toBe(true);
  await expect.poll(left).toBe(0);
});

/** Gives the last ten rows a least height, in px; answers how tall the thread is once they are measured. */
const stretch = (least: number) =>
  thread().evaluate(async (element, height) => {
    // Takes effect through a style rule that reads `--least`, which the test has to add
    // beforehand.
    element.style.setProperty("--least", `${height}px`);
    await measured(element);
    return element.scrollHeight;
  }, least);

test("a thread stays at its end while its rows change their height", async () => {
  // The prefix matches `row-99990` to `row-99999`, the last ten rows.
  await page.addStyleTag({
    content: `[data-conversation-item^="row-9999"] { min-height: var(--least) }`,
  });
  const before = await stretch(0);
  expect(await stretch(300)).toBeGreaterThan(before);
  await expect.poll(left).toBe(0);
  expect(await stretch(0)).toBe(before);
  await expect.poll(left).toBe(0);
});

test("a thread keeps its end when the room for it grows and shrinks between two frames", async () => {
  // Both heights are set in one go without an await, so the browser draws no frame between them.
  await thread().evaluate((element) => {
    const room = element.parentElement;
    if (!room) return;
    const { height } = room.style;
    room.style.height = "800px";
    element.getBoundingClientRect(); // the browser moves it up to fill the room
    room.style.height = height;
  });
  await expect.poll(left).toBe(0);
});

const middleRow = () =>
  thread().evaluate((element) => {
    const { top, height } = element.getBoundingClientRect();
    const rows = [...element.querySelectorAll("[data-conversation-item]")];
    const row = rows.find((one) => one.getBoundingClientRect().bottom > top + height / 2);
    // Relies on a row's text starting with its number; parsing stops at the first character that
    // does not belong to it. Negative numbers, which older rows have, work too.
    return Number.parseInt(row?.textContent ?? "", 10);
  });

test("the text moves as far as it is scrolled, and stays while both ends grow", async () => {
  await turnWheelUp();
  // The set folds 30 equal moves into one value, so a single step of 89 or 102 would fail the
  // comparison.
  expect(new Set(await scrollUp(30))).toEqual(new Set([90]));
  const read = await middleRow();
  const before = await topOf(read);
  await press("New row");
  await press("Older rows and a new one");
  await press("Older rows and a new one");
  expect(await topOf(read)).toBe(before);
  await press("Follow");
  await expect.poll(left).toBe(0);
});

/** A far row comes to its place over several frames, while those around it are measured. */
async function arriveAt(number: number): Promise<void> {
  await press(`Row ${number}`);
  await expect.poll(() => row(number).count()).toBe(1);
  // NaN equals nothing, not even itself, so the first reading can't count as rest. It takes two
  // equal readings in a row, polled 300 ms apart.
  let top = Number.NaN;
  const rests = async () => {
    const before = top;
    top = await topOf(number);
    return top === before;
  };
  await expect.poll(rests, { interval: 300 }).toBe(true);
}

test("older rows come in front of the first while it is scrolled past, without a jump", async () => {
  await arriveAt(0);
  await expect.poll(() => row(-1).count()).toBe(1);
  // Thirty steps cover 2,700 px, past row 0 and into the rows with negative numbers.
  expect(new Set(await scrollUp(30))).toEqual(new Set([90]));
  expect(await middleRow()).toBeLessThan(0);
});

test("whoever scrolls up while new rows stream in stays there", async () => {
  await expect.poll(left).toBe(0);
  await press("Live");
  await turnWheelUp();
  const read = await middleRow();
  const before = await topOf(read);
  const below = await left();
  // Waits until over 500 px of new rows have come in below, so that the check after it is made
  // with the stream running.
  await expect.poll(left).toBeGreaterThan(below + 500);
  expect(await topOf(read)).toBe(before);
});

test("a far row comes to the middle, and what was typed in it outlasts a look elsewhere", async () => {
  await press("Row 50000");
  await expect.poll(() => topOf(50_000)).toBeGreaterThan(100);
  await expect.poll(() => topOf(50_000)).toBeLessThan(300);
  await page.getByLabel("Answer to 50000").fill("half an ans");
  // Leads some 50,000 rows away, so the typed text has to outlast its row being far out of view.
  await press("Follow");
  await expect.poll(left).toBe(0);
  await press("Row 50000");
  await expect.poll(() => topOf(50_000)).toBeGreaterThan(100);
  expect(await page.getByLabel("Answer to 50000").inputValue()).toBe("half an ans");
});

test("rows copied together are plain paragraphs in their order, wherever they are placed", async () => {
  const copied = await thread().evaluate((element) => {
    const rows = [...element.querySelectorAll("[data-conversation-item]")];
    const [first, last] = [rows.at(0), rows.at(-1)];
    // Selects from the start of the first rendered row to behind the last child of the last one.
    if (first && last) getSelection()?.setBaseAndExtent(first, 0, last, last.childNodes.length);
    let html = "";
    const read = ({ clipboardData }: ClipboardEvent) => {
      html = clipboardData?.getData("text/html") ?? "";
    };
    // `execCommand` fires the copy event before it returns, so `html` is filled by the time the
    // result is built. The listener has to be in place first.
    document.addEventListener("copy", read, { once: true });
    document.execCommand("copy");
    return { html, words: rows.map(({ textContent }) => textContent) };
  });
  expect(copied.words.length).toBeGreaterThan(2);
  expect(copied.html).not.toMatch(/<li|style=|<button/);
  // With the tags taken out, the copied text must equal the rows' texts joined in document order.
  expect(copied.html.replaceAll(/<.+?>/g, "")).toBe(copied.words.join(""));
});
