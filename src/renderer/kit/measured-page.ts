import type { CDPSession, Page } from "playwright-core";
import { openKit } from "../../../scripts/kit-page.ts";

const SHORT = 200;
const LONG = 100_000;

/** What is done to a session's page, and measured. */
export interface PageWork {
  /** Comes before it and does not count. */
  prepare?: (page: Page) => Promise<unknown>;
  work: (page: Page) => Promise<unknown>;
  /** The best one counts. */
  rounds?: number;
}

/** The processor time of some work on a page of 100,000 events, in times of one of 200. */
export async function longAgainstShort({ prepare, work, rounds = 5 }: PageWork): Promise<number> {
  const { browser, page } = await openKit();
  try {
    const devTools = await page.context().newCDPSession(page);
    await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
    const best = new Map([SHORT, LONG].map((count) => [count, Infinity]));
    for (let round = 0; round < rounds; round++) {
      for (const [count, last] of best) {
        await press(page, `${count} events`);
        await prepare?.(page);
        await settled(page);
        const before = await processorMs(devTools);
        await work(page);
        await settled(page);
        best.set(count, Math.min(last, (await processorMs(devTools)) - before));
      }
    }
    return (best.get(LONG) ?? 0) / (best.get(SHORT) ?? 0);
  } finally {
    await browser.close();
  }
}

/** The thread of the session's page. */
export const threadOf = (page: Page) => page.getByRole("region", { name: "Conversation" });

/** By a script: to look for the place of a button takes the page more time than what is measured. */
const press = (page: Page, name: string) =>
  page.evaluate((label) => {
    const buttons = [...document.querySelectorAll("button")];
    buttons.find(({ textContent }) => textContent === label)?.click();
  }, name);

export async function openPage(page: Page): Promise<void> {
  await press(page, "Open the page");
  await threadOf(page).locator("[data-conversation-item]").last().waitFor();
}

/** What the last step set off has been drawn. */
const settled = (page: Page) =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 5; frame += 1) await new Promise(requestAnimationFrame);
  });

async function processorMs(devTools: CDPSession): Promise<number> {
  const { metrics } = await devTools.send("Performance.getMetrics");
  return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0);
}
