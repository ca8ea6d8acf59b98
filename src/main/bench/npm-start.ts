import {
  openEmptyWindow,
  runOnce,
  startBuiltApp,
  startWithNpm,
} from "../test-app/measured-start.ts";

export const name = "start to the first painted window through npm start";
/**
 * Out of reach, as that of the app alone. Of the time before the app's first line npm takes two
 * thirds. The look whether all is installed and built takes a sixth, and so does one more start of
 * Node, which gives the app its flags.
 */
export const goal = 1.3;

const ROUNDS = 5;

/** Nothing outside sees the first frame of an app that npm started: its last part is measured alone. */
export async function ratio(): Promise<number> {
  let yard = Infinity;
  let untilBrowser = Infinity;
  let fromThere = Infinity;
  await runOnce(process);
  for (let round = 0; round < ROUNDS; round++) {
    const beforeWindow = performance.now();
    const window = await openEmptyWindow(process);
    yard = Math.min(yard, performance.now() - beforeWindow);
    window.close();

    const beforeNpm = performance.now();
    const byNpm = startWithNpm(process);
    await byNpm.hasSpoken;
    untilBrowser = Math.min(untilBrowser, performance.now() - beforeNpm);
    byNpm.close();

    const app = startBuiltApp(process);
    await app.hasSpoken;
    const beforeBrowser = performance.now();
    await app.hasPainted;
    fromThere = Math.min(fromThere, performance.now() - beforeBrowser);
    app.close();
  }
  return (untilBrowser + fromThere) / yard;
}
