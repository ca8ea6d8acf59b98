/** Each value takes some fifty bytes of memory, even an empty one that has three bytes in the text. */
const MOST_VALUES = 4_000_000;
const BEFORE_VALUES = new Set([..."[{,"].map((sign) => sign.charCodeAt(0)));

/**
 * Whether a JSON text from outside takes far more memory than its length tells. The signs in its texts
 * count, too.
 */
export function holdsTooManyValues(json: Uint8Array): boolean {
  if (json.length <= MOST_VALUES) return false;
  let values = 0;
  for (const byte of json) if (BEFORE_VALUES.has(byte)) values += 1;
  return values > MOST_VALUES;
}
