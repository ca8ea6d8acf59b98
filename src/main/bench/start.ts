import { canStartDisplay, startDisplay } from "@quillmere/desktop-host/test-display.ts";
import { openEmptyWindow, runOnce, startBuiltApp } from "../test-app/measured-start.ts";

const { env } = process;
const display = canStartDisplay(env) ? await startDisplay({ PATH: env.PATH }) : undefined;
process.once("exit", () => void display?.stop());
const screen = display?.env;

export const name = `start to the first painted window${screen ? " on a screen" : ""}`;
/**
 * More than half of the start is what an empty window takes too. The least app of this shape, Node with
 * the browser and one empty page, takes 1.05 times that, and 1.12 without a screen.
 */
export const goal = screen ? 1.4 : 1.9;

await runOnce(process, screen);

export async function yardstick(): Promise<void> {
  const window = await openEmptyWindow(process, screen);
  window.close();
}

export async function subject(): Promise<void> {
  const app = startBuiltApp(process, screen);
  await app.hasPainted;
  app.close();
}
