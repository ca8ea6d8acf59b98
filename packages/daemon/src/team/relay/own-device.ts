import {
  type RelayDeviceFile,
  readRelayDevice,
  readRelayDeviceKey,
  registerDeviceAtLogin,
} from "@quillmere/api-client/device-key.ts";
import type { Environment } from "@quillmere/computer/environment.ts";
import { deviceKeyOf } from "./device-key.ts";
import type { RelayDevice } from "./team-relay.ts";

/** Whoever signs in registers this computer's key. Two who do so at once would spoil it. */
const SIGN_IN_MS = 60_000;

export interface OwnDeviceOptions {
  env: Environment;
  apiUrl: string;
  userId: string;
  now(): number;
  log(line: string): void;
}

/** This computer's relay key. It is made up for when Local was set up after the sign-in. */
export class OwnDevice {
  readonly #options: OwnDeviceOptions;
  #missingSince: number | undefined;

  constructor(options: OwnDeviceOptions) {
    this.#options = options;
  }

  async read(): Promise<RelayDevice> {
    return relayDeviceOf(this.#record() ?? (await this.#register()), this.#options.env);
  }

  #record(): RelayDeviceFile | undefined {
    const { env, apiUrl, userId } = this.#options;
    const record = readRelayDevice(env);
    return record?.apiUrl === apiUrl && record.owner === userId ? record : undefined;
  }

  async #register(): Promise<RelayDeviceFile> {
    const { env, now, log } = this.#options;
    this.#missingSince ??= now();
    if (now() - this.#missingSince >= SIGN_IN_MS) {
      this.#missingSince = undefined;
      for (const line of await registerDeviceAtLogin({ env })) log(line);
    }
    const record = this.#record();
    if (!record) throw new Error("This computer is not registered with your team yet.");
    return record;
  }
}

/** Blocks while the system's keychain is asked. Fails with a sentence when it does not give the key. */
export function relayDeviceOf(record: RelayDeviceFile, env: Environment): RelayDevice {
  const read = readRelayDeviceKey(record, { env });
  if (!read.key) throw new Error(`This computer's relay key cannot be used: ${read.detail}.`);
  return { id: record.deviceId, key: deviceKeyOf(record.publicKey, read.key) };
}
