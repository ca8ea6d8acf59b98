import { createCipheriv, createDecipheriv, hash, hkdfSync } from "node:crypto";
import { type DeviceKey, newDeviceKey, sharedSecret } from "./device-key.ts";

/** Of 32 bytes, so that it is the first transcript hash as it stands. */
const PROTOCOL = "Noise_IK_25519_ChaChaPoly_SHA256";
const KEY_BYTES = 32;
const TAG_BYTES = 16;
const NOTHING = Buffer.alloc(0);

/** One device opens a channel to another, whose public key it knows. */
export interface Opening {
  request: Buffer;
  /** Takes the other's answer. Gives the key of the channel; throws when the answer is not theirs. */
  finish(reply: Buffer): Buffer;
}

/** A request of a device that has shown that it holds `peer`. Whether to answer it is up to us. */
export interface OpeningRequest {
  peer: string;
  note: Buffer;
  accept(): { reply: Buffer; key: Buffer };
}

/** `context` is what both sides must agree on. `note` is sealed and travels with the request. */
export function openChannel(
  own: DeviceKey,
  peer: string,
  { context, note }: { context: string; note: string },
): Opening {
  const transcript = new Transcript(context, peer);
  const fresh = newDeviceKey();
  transcript.note(rawKey(fresh.publicKey));
  transcript.mix(sharedSecret(fresh, peer));
  const sealedKey = transcript.seal(rawKey(own.publicKey));
  transcript.mix(sharedSecret(own, peer));
  return {
    request: Buffer.concat([
      rawKey(fresh.publicKey),
      sealedKey,
      transcript.seal(Buffer.from(note)),
    ]),
    finish(reply) {
      const theirs = reply.subarray(0, KEY_BYTES);
      transcript.note(theirs);
      transcript.mix(sharedSecret(fresh, keyText(theirs)));
      transcript.mix(sharedSecret(own, keyText(theirs)));
      transcript.open(reply.subarray(KEY_BYTES));
      return transcript.channelKey();
    },
  };
}

/** Throws when the request was made for another device or in another context. */
export function readOpening(own: DeviceKey, context: string, request: Buffer): OpeningRequest {
  const transcript = new Transcript(context, own.publicKey);
  const theirs = request.subarray(0, KEY_BYTES);
  const noteAt = 2 * KEY_BYTES + TAG_BYTES;
  transcript.note(theirs);
  transcript.mix(sharedSecret(own, keyText(theirs)));
  const peer = keyText(transcript.open(request.subarray(KEY_BYTES, noteAt)));
  transcript.mix(sharedSecret(own, peer));
  const note = transcript.open(request.subarray(noteAt));
  return {
    peer,
    note,
    accept() {
      const fresh = newDeviceKey();
      transcript.note(rawKey(fresh.publicKey));
      transcript.mix(sharedSecret(fresh, keyText(theirs)));
      transcript.mix(sharedSecret(fresh, peer));
      const reply = Buffer.concat([rawKey(fresh.publicKey), transcript.seal(NOTHING)]);
      return { reply, key: transcript.channelKey() };
    },
  };
}

/** `count` may never repeat under one key. */
export function seal(key: Buffer, count: number, text: Buffer, context: Buffer = NOTHING): Buffer {
  const cipher = createCipheriv("chacha20-poly1305", key, nonceOf(count), {
    authTagLength: TAG_BYTES,
  });
  cipher.setAAD(context, { plaintextLength: text.length });
  return Buffer.concat([cipher.update(text), cipher.final(), cipher.getAuthTag()]);
}

/** Throws when anything but `seal` with the same key, count and context made it. */
export function unseal(
  key: Buffer,
  count: number,
  sealed: Buffer,
  context: Buffer = NOTHING,
): Buffer {
  const end = Math.max(0, sealed.length - TAG_BYTES);
  const decipher = createDecipheriv("chacha20-poly1305", key, nonceOf(count), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAAD(context, { plaintextLength: end });
  decipher.setAuthTag(sealed.subarray(end));
  return Buffer.concat([decipher.update(sealed.subarray(0, end)), decipher.final()]);
}

/** What was said so far, and the keys that follow from it: the same on both sides, or nothing opens. */
class Transcript {
  #chain: Buffer = Buffer.from(PROTOCOL);
  #hash: Buffer = Buffer.from(PROTOCOL);
  #key: Buffer = NOTHING;
  #count = 0;

  constructor(context: string, responder: string) {
    this.note(Buffer.from(context));
    this.note(rawKey(responder));
  }

  note(said: Buffer): void {
    this.#hash = hash("sha256", Buffer.concat([this.#hash, said]), "buffer");
  }

  mix(secret: Buffer): void {
    [this.#chain, this.#key] = this.#derive(secret);
    this.#count = 0;
  }

  seal(text: Buffer): Buffer {
    const sealed = seal(this.#key, this.#count, text, this.#hash);
    this.#count += 1;
    this.note(sealed);
    return sealed;
  }

  open(sealed: Buffer): Buffer {
    const text = unseal(this.#key, this.#count, sealed, this.#hash);
    this.#count += 1;
    this.note(sealed);
    return text;
  }

  /** For what the opener sends. The other direction has a channel of its own. */
  channelKey(): Buffer {
    return this.#derive(NOTHING)[0];
  }

  #derive(secret: Buffer): [Buffer, Buffer] {
    const keys = Buffer.from(hkdfSync("sha256", secret, this.#chain, "", 2 * KEY_BYTES));
    return [keys.subarray(0, KEY_BYTES), keys.subarray(KEY_BYTES)];
  }
}

function nonceOf(count: number): Buffer {
  const nonce = Buffer.alloc(12);
  nonce.writeBigUInt64LE(BigInt(count), 4);
  return nonce;
}

function rawKey(key: string): Buffer {
  return Buffer.from(key, "base64url");
}

function keyText(key: Buffer): string {
  return key.toString("base64url");
}
