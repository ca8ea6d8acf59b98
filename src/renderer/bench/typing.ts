import { longAgainstShort } from "../kit/test-measured-page.ts";

export const name = "typing in a doc of 180 KB";
/**
 * The browser limits it: two thirds of what a long doc takes more are its own work. A fifth goes into
 * looking, before each frame, which of the 1,140 blocks are in sight; to draw them all takes longer still.
 */
export const goal = 3;

/** Each letter gets a frame of its own, as it does when a person types. Else a short doc draws several at once. */
const KEY_MS = 40;

export const ratio = () =>
  longAgainstShort({
    part: "Docs",
    lengths: ["Short doc", "Doc of 180 KB"],
    prepare: async (page) => {
      await page.getByLabel("Doc text").locator("p").first().click();
      // The first key press finds both spellings of the doc compared.
      await page.keyboard.type("Now: ");
      await page.waitForTimeout(1_000);
    },
    work: async (page) => {
      for (const sentence of ["An invoice keeps its own rate.", "It is the rate of its day."]) {
        await page.keyboard.type(sentence, { delay: KEY_MS });
        await page.keyboard.press("Enter");
      }
    },
  });
