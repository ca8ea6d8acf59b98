/** Tells the app's other windows that something is on its way from a place. It ends with this window. */
export function holdPlace(place: string, ended: Promise<unknown>): void {
  if (!("locks" in navigator)) return;
  navigator.locks
    .request(lockOf(place), () => ended)
    .catch(() => {
      // Whoever sent it hears why.
    });
}

/** Waits while another window sends from a place. Answers whether one did. */
export async function hasWaitedForOther(place: string): Promise<boolean> {
  if (!("locks" in navigator)) return false;
  const isHeld = await navigator.locks.request(
    lockOf(place),
    { ifAvailable: true },
    (lock) => lock === null,
  );
  if (isHeld) await navigator.locks.request(lockOf(place), () => {});
  return isHeld;
}

const lockOf = (place: string) => `quillmere.sending.${place}`;
