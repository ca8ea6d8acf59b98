import { someSessionIsLive } from "../read-models/liveness.ts";
import type { Store } from "../store/store.ts";

/** So long nothing may change before a workspace counts as at rest: writes come in bursts. */
const CALM_MS = 5_000;

/** Tells when a workspace comes to rest, and at once when something changes there again. */
export function followRest(
  store: Store,
  clock: () => number,
  tell: (isResting: boolean) => void,
): () => void {
  let isResting = false;
  const calm = setTimeout(() => {
    if (!store.isInPlace) return;
    // While a session runs, answers change as time passes, without a write.
    isResting = !someSessionIsLive(store.sql, clock());
    if (isResting) tell(true);
    else calm.refresh();
  }, CALM_MS);
  const unfollow = store.onChange(() => {
    calm.refresh();
    if (isResting) tell(false);
    isResting = false;
  });
  return () => {
    unfollow();
    clearTimeout(calm);
  };
}
