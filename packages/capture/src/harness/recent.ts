/**
 * What a reader remembers under keys that an agent chose. Only the newest entries are kept, so that a
 * long session costs no more than a short one: the log drops what is told twice after all. Plain JSON,
 * and a key such as "constructor" finds nothing that was not put there.
 */
export type Recent<Value> = readonly (readonly [key: string, value: Value])[];

const KEPT = 100;

export function recalled<Value>(recent: Recent<Value>, key: string): Value | undefined {
  return recent.find(([known]) => known === key)?.[1];
}

export function remembering<Value>(
  recent: Recent<Value>,
  key: string,
  value: Value,
): Recent<Value> {
  return [...forgetting(recent, key), [key, value] as const].slice(-KEPT);
}

export function forgetting<Value>(recent: Recent<Value>, key: string): Recent<Value> {
  return recent.some(([known]) => known === key)
    ? recent.filter(([known]) => known !== key)
    : recent;
}

/** The newest ids of records that have been told. */
export type Told = readonly string[];

export function withTold(told: Told, id: string): Told {
  return [...told, id].slice(-KEPT);
}
