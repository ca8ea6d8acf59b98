import { openEmptyWindow, startBuiltApp } from "../test-app/measured-start.ts";

export const name = "start to the first painted window";
/**
 * Out of reach as the app stands: three fifths of its start are what an empty window takes too. Node
 * takes 10 % before it can start the browser, the extension that makes windows 13 %, and the page
 * the rest.
 */
export const goal = 1.1;

export async function yardstick(): Promise<void> {
  const window = await openEmptyWindow(process);
  window.close();
}

export async function subject(): Promise<void> {
  const app = startBuiltApp(process);
  await app.hasPainted;
  app.close();
}
