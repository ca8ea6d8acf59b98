import {
  openEmptyWindow,
  runEmptyScript,
  runOnce,
  startBuiltApp,
  startWithNpm,
} from "../test-app/measured-start.ts";

export const name = "start to the first painted window through npm start";
/**
 * The look whether all is installed and built takes a sixth of the time before the app's first line, and
 * so does one more start of Node, which gives the app its flags.
 */
export const goal = 1.8;

const ROUNDS = 5;

/**
 * In times of an empty window and an empty npm script. Nothing outside sees the first frame of an app
 * that npm started: its last part is measured alone.
 */
export async function ratio(): Promise<number> {
  let yard = Infinity;
  let untilBrowser = Infinity;
  let fromThere = Infinity;
  await runOnce(process);
  for (let round = 0; round < ROUNDS; round++) {
    const beforeYard = performance.now();
    await runEmptyScript(process);
    const window = await openEmptyWindow(process);
    yard = Math.min(yard, performance.now() - beforeYard);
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
