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
