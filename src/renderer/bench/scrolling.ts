import { longAgainstShort, openPage, threadOf } from "../kit/measured-page.ts";

export const name = "scrolling through a conversation of 100,000 events";
export const goal = 1.5;

export const ratio = () =>
  longAgainstShort({
    prepare: openPage,
    work: (page) =>
      threadOf(page).evaluate(async (thread) => {
        for (let step = 0; step < 100; step += 1) {
          thread.scrollTop -= 90;
          await new Promise(requestAnimationFrame);
        }
      }),
  });
