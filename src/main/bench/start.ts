import { openEmptyWindow, startBuiltApp } from "../test-app/measured-start.ts";

export const name = "start to the first painted window";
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
