import { longAgainstShort, openPage, threadOf } from "../kit/test-measured-page.ts";

export const name = "scrolling through a conversation of 100,000 events";
export const goal = 1.5;

export const ratio = () =>
  longAgainstShort({
    prepare: openPage,
    work: (page) =>
      threadOf(page).evaluate(async (thread) => {
        // Only a person's own hand lets go of the end.
        thread.dispatchEvent(new WheelEvent("wheel"));
        // Up and back again: the short one would soon be at its top, with nothing left to do.
        for (let step = 0; step < 100; step += 1) {
          thread.scrollTop += step < 50 ? -90 : 90;
          await new Promise(requestAnimationFrame);
        }
      }),
  });
