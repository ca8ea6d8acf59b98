import { hash } from "node:crypto";

const DIGITS = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
const MOST_IN_A_MILLISECOND = 0xffff;

/**
 * A ULID that is the same whenever the record is read again: 48 bits of time, 16 bits of the place
 * among its file's events of that millisecond, and 64 bits that tell events of two files apart.
 */
export function eventId(ms: number, place: number, source: string, sourceId: string): string {
  const own = hash("sha256", `${source}\n${sourceId}`);
  const order = Math.min(place, MOST_IN_A_MILLISECOND) * 2 ** 24;
  return (
    digits(Math.max(0, ms), 10) +
    digits(order + Number.parseInt(own.slice(0, 6), 16), 8) +
    digits(Number.parseInt(own.slice(6, 16), 16), 8)
  );
}

/** In milliseconds. */
export function timeOfId(id: string): number {
  return [...id.slice(0, 10)].reduce((ms, digit) => ms * 32 + DIGITS.indexOf(digit), 0);
}

/** A whole number below 2^53, five bits a digit. */
function digits(value: number, count: number): string {
  let text = "";
  let rest = value;
  for (let digit = 0; digit < count; digit += 1) {
    text = DIGITS.charAt(rest % 32) + text;
    rest = Math.floor(rest / 32);
  }
  return text;
}
