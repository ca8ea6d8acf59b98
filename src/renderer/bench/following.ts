import { longAgainstShort, openPage } from "../kit/test-measured-page.ts";

export const name = "an hour of following a conversation of 100,000 events";
export const goal = 3;

/** One every five seconds. */
const EVENTS = 720;

export const ratio = () =>
  longAgainstShort({
    rounds: 1,
    prepare: openPage,
    work: (page) =>
      page.evaluate(async (count) => {
        const buttons = [...document.querySelectorAll("button")];
        const newEvent = buttons.find(({ textContent }) => textContent === "New event");
        for (let event = 0; event < count; event += 1) {
          newEvent?.click();
          await new Promise((resolve) => setTimeout(resolve));
        }
      }, EVENTS),
  });
