/** A moment as people write it, by this computer's clock: "Jan 1, 2027, 10:18 PM". */
export function toldTime(at: string): string {
  return new Date(at).toLocaleString("en", { dateStyle: "medium", timeStyle: "short" });
}
