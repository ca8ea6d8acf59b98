/** How long unsent counts and pings are kept. */
const KEPT_MS = 7 * 24 * 3_600_000;

/** The local calendar date, as "2026-11-04". */
export function localDay(moment: number): string {
  const date = new Date(moment);
  const [month, day] = [date.getMonth() + 1, date.getDate()].map((part) =>
    String(part).padStart(2, "0"),
  );
  return `${date.getFullYear()}-${month}-${day}`;
}

export function oldestKeptDay(now: number): string {
  return localDay(now - KEPT_MS);
}
