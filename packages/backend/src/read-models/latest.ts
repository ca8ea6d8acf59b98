/** A fact with the event that set it, so that events may be folded in any order. */
export interface Latest<Value> {
  value: Value;
  at: string;
  id: string;
}

interface Moment {
  occurredAt: string;
  id: string;
}

/** The later of what is known and what an event says; at the same time, the greater id wins. */
export function latest<Value>(
  known: Latest<Value> | undefined,
  event: Moment,
  value: Value,
): Latest<Value> {
  if (known && !isLater(event, known)) return known;
  return { value, at: event.occurredAt, id: event.id };
}

function isLater(event: Moment, known: Latest<unknown>): boolean {
  if (event.occurredAt !== known.at) return event.occurredAt > known.at;
  return event.id > known.id;
}

/** The greater of two times; all times of the store have one form and compare as text. */
export function laterTime(known: string | undefined, time: string): string {
  return known !== undefined && known > time ? known : time;
}

/** What is known of an object, one fact at a time. */
export type LatestFacts<Facts> = { [Name in keyof Facts]?: Latest<Facts[Name]> };

/** Notes what an event tells. A fact that is undefined stays as it is. */
export function withFacts<Facts extends object>(
  known: LatestFacts<Facts>,
  event: Moment,
  told: Partial<Facts>,
): LatestFacts<Facts> {
  const changed = Object.entries(told).flatMap(([name, value]) => {
    const before: Latest<unknown> | undefined = Reflect.get(known, name);
    return value === undefined ? [] : [[name, latest(before, event, value)]];
  });
  return { ...known, ...Object.fromEntries(changed) };
}
