import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { gunzipSync, gzipSync } from "node:zlib";

const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Where a sealed file belongs. It opens nowhere else, so that nobody can swap two files. */
export interface SealedPlace {
  ref: string;
  path: string;
}

/** A value that only holders of the key can read: nonce, ciphertext, tag. */
export function seal(value: unknown, secret: Buffer, place: SealedPlace): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, secret, nonce).setAAD(placeBytes(place));
  const text = gzipSync(JSON.stringify(value));
  return Buffer.concat([nonce, cipher.update(text), cipher.final(), cipher.getAuthTag()]);
}

/** Throws when the file was made with another key, for another place, or was changed. */
export function open(file: Buffer, secret: Buffer, place: SealedPlace): unknown {
  const nonce = file.subarray(0, NONCE_BYTES);
  const tag = file.subarray(-TAG_BYTES);
  const decipher = createDecipheriv(CIPHER, secret, nonce, { authTagLength: TAG_BYTES });
  decipher.setAAD(placeBytes(place)).setAuthTag(tag);
  const text = file.subarray(NONCE_BYTES, -TAG_BYTES);
  return JSON.parse(
    gunzipSync(Buffer.concat([decipher.update(text), decipher.final()])).toString(),
  );
}

function placeBytes({ ref, path }: SealedPlace): Buffer {
  return Buffer.from(`${ref}\n${path}`);
}
