import type { CDPSession, Page } from "playwright-core";
import { openKit } from "../../../scripts/kit-page.ts";

/** The buttons that make what is measured: a short one, and one of the length that counts. */
const CONVERSATIONS = ["200 events", "100000 events"] as const;

/** What is done to a session's page, and measured. */
export interface PageWork {
  /** Comes before it and does not count. */
  prepare?: (page: Page) => Promise<unknown>;
  work: (page: Page) => Promise<unknown>;
  /** The middle one counts. */
  rounds?: number;
  lengths?: readonly [short: string, long: string];
  /** Only this part of the kit is there: the others take their share of each frame. */
  part?: string;
}

/**
 * The processor time of some work on something long, in times of the same on something short. Each round has both,
 * one right after the other: a busy machine slows both down.
 */
export async function longAgainstShort(given: PageWork): Promise<number> {
  const { prepare, work, rounds = 5, lengths = CONVERSATIONS, part } = given;
  const { browser, page } = await openKit(part);
  try {
    const devTools = await page.context().newCDPSession(page);
    await devTools.send("Performance.enable", { timeDomain: "threadTicks" });
    const workMs = async (length: string) => {
      await press(page, length);
      await prepare?.(page);
      await settled(page);
      const before = await processorMs(devTools);
      await work(page);
      await settled(page);
      return (await processorMs(devTools)) - before;
    };
    const [short, long] = lengths;
    const ratios: number[] = [];
    for (let round = 0; round < rounds; round++) {
      const yardstickMs = await workMs(short);
      ratios.push((await workMs(long)) / yardstickMs);
    }
    return ratios.sort((one, other) => one - other)[Math.floor(rounds / 2)] ?? 0;
  } finally {
    await browser.close();
  }
}

/** The thread of the session's page. The kit draws conversations elsewhere, too. */
export function threadOf(page: Page) {
  const title = page.getByRole("heading", { name: "A session's page", exact: true });
  const group = page.locator("section", { has: title });
  return group.getByRole("region", { name: "Conversation" });
}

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
