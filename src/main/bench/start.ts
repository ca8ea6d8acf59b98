import { openEmptyWindow, runOnce, startBuiltApp } from "../test-app/measured-start.ts";

export const name = "start to the first painted window";
/**
 * Out of reach as the app stands: more than half of its start is what an empty window takes too. Node
 * takes 12 % before it can start the browser, the extension that makes windows 13 %, and the page the
 * rest: its scripts are read, run and draw the first screen. A fifth of that is zod's. Where there is an
 * X server, the first window does not wait for that extension; here there is none.
 */
export const goal = 1.1;

await runOnce(process);

export async function yardstick(): Promise<void> {
  const window = await openEmptyWindow(process);
  window.close();
}

export async function subject(): Promise<void> {
  const app = startBuiltApp(process);
  await app.hasPainted;
  app.close();
}
