import {
  createPublicKey,
  generateKeyPairSync,
  hash,
  type KeyObject,
  randomInt,
  verify,
} from "node:crypto";
import type { DeviceKey } from "./device-key.ts";

/** The curve's coordinates are counted up to the one, its points up to the other. */
const FIELD = 2n ** 255n - 19n;
const ORDER = 2n ** 252n + 27742317777372353535851937790883648493n;

/**
 * Signs with the key that a device has for the relay, so that it needs no second one. X25519, which only
 * agrees on secrets, and Ed25519, which signs, use the same curve and write its points in two ways. The
 * scheme is known as XEdDSA.
 */
export function signatureOf(text: string, { publicKey, privateKey }: DeviceKey): string {
  const secret = secretNumber(halvesOf(privateKey).secret);
  const signature = signWith(secret, text, publicKey);
  // X25519 does not tell a point from its opposite, which belongs to the opposite number.
  const isRight = isSignedWith(publicKey, text, signature);
  return isRight ? signature : signWith(-secret, text, publicKey);
}

/** Anybody can sign for a key that is no real one, such as 0: whoever registers that gives away their own name. */
export function isSignedWith(publicKey: string, text: string, signature: string): boolean {
  const x = signingPoint(publicKey).toString("base64url");
  const key = createPublicKey({ key: { kty: "OKP", crv: "Ed25519", x }, format: "jwk" });
  return verify(null, Buffer.from(text), key, Buffer.from(signature, "base64url"));
}

/** What Ed25519 does, but with the secret number itself: it would make one from a seed. */
function signWith(secret: bigint, text: string, publicKey: string): string {
  const once = newOnce();
  const said = Buffer.concat([once.point, signingPoint(publicKey), Buffer.from(text)]);
  const proof = once.secret + numberIn(hash("sha512", said, "buffer")) * secret;
  return Buffer.concat([once.point, bytesOf(proof, ORDER)]).toString("base64url");
}

/**
 * A secret number with its point, to be used once. Any pattern in such numbers would tell of the device's
 * key after enough signatures. Those of new keys lie in one half of all, their opposites in the other.
 */
function newOnce(): { secret: bigint; point: Buffer } {
  const { secret: seed, point } = halvesOf(generateKeyPairSync("ed25519").privateKey);
  const secret = secretNumber(hash("sha512", seed, "buffer").subarray(0, 32));
  if (randomInt(2) === 0) return { secret, point };
  // The last bit tells a point from its opposite.
  point.writeUInt8(point.readUInt8(31) ^ 0x80, 31);
  return { secret: -secret, point };
}

/** The point of an X25519 key as Ed25519 writes it. */
function signingPoint(publicKey: string): Buffer {
  const u = numberIn(Buffer.from(publicKey, "base64url")) % 2n ** 255n;
  return bytesOf((u - 1n) * inverse(u + 1n), FIELD);
}

function halvesOf(key: KeyObject): { secret: Buffer; point: Buffer } {
  const { d = "", x = "" } = key.export({ format: "jwk" });
  return { secret: Buffer.from(d, "base64url"), point: Buffer.from(x, "base64url") };
}

/** Both schemes fix the first and the last bits of the number that a key stands for. */
function secretNumber(key: Buffer): bigint {
  return ((numberIn(key) % 2n ** 254n) / 8n) * 8n + 2n ** 254n;
}

/** By Fermat: a number to the power of `FIELD - 2`. */
function inverse(number: bigint): bigint {
  let result = 1n;
  let factor = number % FIELD;
  for (let left = FIELD - 2n; left > 0n; left /= 2n) {
    if (left % 2n === 1n) result = (result * factor) % FIELD;
    factor = (factor * factor) % FIELD;
  }
  return result;
}

/** Both schemes write the lowest byte first. */
function numberIn(bytes: Buffer): bigint {
  return BigInt(`0x${Buffer.from(bytes).reverse().toString("hex")}`);
}

function bytesOf(number: bigint, end: bigint): Buffer {
  const rest = ((number % end) + end) % end;
  return Buffer.from(rest.toString(16).padStart(64, "0"), "hex").reverse();
}
