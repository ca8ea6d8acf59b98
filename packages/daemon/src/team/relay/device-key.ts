import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  type KeyObject,
} from "node:crypto";

/** An X25519 key pair. Public halves travel and are compared as base64url. */
export interface DeviceKey {
  publicKey: string;
  privateKey: KeyObject;
}

export function newDeviceKey(): DeviceKey {
  const { privateKey } = generateKeyPairSync("x25519");
  return { publicKey: privateKey.export({ format: "jwk" }).x ?? "", privateKey };
}

/** Throws when the two halves do not belong together. */
export function deviceKeyOf(publicKey: string, secret: Buffer): DeviceKey {
  const key = { kty: "OKP", crv: "X25519", x: publicKey, d: secret.toString("base64url") };
  return { publicKey, privateKey: createPrivateKey({ key, format: "jwk" }) };
}

/** What only the holders of the two keys can know. Throws for a public key that is none. */
export function sharedSecret({ privateKey }: DeviceKey, peer: string): Buffer {
  const key = { kty: "OKP", crv: "X25519", x: peer };
  return diffieHellman({ privateKey, publicKey: createPublicKey({ key, format: "jwk" }) });
}
