/** On a busy machine a browser or a program takes its time: only what never comes fails. */
export const PATIENCE_MS = 60_000;

/** Repeats a check until it passes. */
export async function eventually<Value>(check: () => Value | Promise<Value>): Promise<Value> {
  const giveUpAt = performance.now() + PATIENCE_MS;
  for (;;) {
    try {
      return await check();
    } catch (error) {
      if (performance.now() > giveUpAt) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}
