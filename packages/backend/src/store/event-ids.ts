import { randomBytes } from "node:crypto";

const DIGITS = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
const RANDOM_BITS = 80n;

/** Makes event ids (ULIDs) that always rise, also within one millisecond, and stand behind the given one. */
export function eventIdMaker(before = ""): (now: number) => string {
  let last = [...before].reduce((value, digit) => value * 32n + BigInt(DIGITS.indexOf(digit)), 0n);
  return (now) => {
    const fresh = (BigInt(now) << RANDOM_BITS) | BigInt(`0x${randomBytes(10).toString("hex")}`);
    last = fresh > last ? fresh : last + 1n;
    return crockford(last);
  };
}

/** The least id that an event of this time, in milliseconds, can have. */
export function firstIdAt(time: number): string {
  return crockford(BigInt(time) << RANDOM_BITS);
}

function crockford(value: bigint): string {
  const digits = Array.from({ length: 26 }, (_, place) => {
    const bits = value >> (5n * BigInt(25 - place));
    return DIGITS[Number(bits & 31n)];
  });
  return digits.join("");
}
