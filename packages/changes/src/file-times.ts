/** Files get their times from a clock that is up to so much late. */
const LATE_MS = 20;
/** They are rounded to the nearest millisecond, while agents leave out what is less than one. */
const ROUNDED_MS = 1;

/** Whether a file with this time may have last changed while something ran, such as an agent's call. */
export function mayHaveChangedDuring(
  changedAt: number,
  { from, to = Infinity }: { from: number; to?: number },
): boolean {
  return from - LATE_MS <= changedAt && changedAt <= to + ROUNDED_MS;
}
