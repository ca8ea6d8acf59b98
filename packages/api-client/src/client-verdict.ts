import { printable } from "@quillmere/computer/printable.ts";
import { clientIdentity, detectInstall } from "./client-identity.ts";

/** What a backend thinks of this client's version: `deprecated` or `refused`. */
export const VERDICT_HEADER = "x-quillmere-client-verdict";
/** The lowest version that the backend serves. */
export const MINIMUM_HEADER = "x-quillmere-client-minimum";
const LATEST_HEADER = "x-quillmere-client-latest";

export interface ClientNotice {
  status: "deprecated" | "refused";
  message: string;
}

/** The backend no longer serves this version. */
class ClientTooOldError extends Error {
  override readonly name = "ClientTooOldError";
  readonly minimum: string;

  constructor(message: string, minimum: string) {
    super(message);
    this.minimum = minimum;
  }
}

let upgradeLine: string | undefined;
const told = new Set<ClientNotice["status"]>();
let tell = (notice: ClientNotice): void => {
  process.stderr.write(`${printable(notice.message)}\n`);
};

/** For a host that shows notices in its own way. */
export function onClientNotice(handler: (notice: ClientNotice) => void): void {
  tell = handler;
}

/** Acts on the verdict of one answer. Throws when this client may not read the answer. */
export function applyClientVerdict(response: { headers: Pick<Headers, "get"> }): void {
  const verdict = response.headers.get(VERDICT_HEADER);
  if (verdict !== "deprecated" && verdict !== "refused") return;
  const { version } = clientIdentity();
  upgradeLine ??= detectInstall().upgrade;
  const minimum = response.headers.get(MINIMUM_HEADER);
  if (verdict === "refused" && minimum) {
    const message = `This copy of Quillmere (${version}) is too old: the service needs ${minimum} or newer. To update: ${upgradeLine}`;
    tellOnce({ status: "refused", message });
    throw new ClientTooOldError(message, minimum);
  }
  const latest = response.headers.get(LATEST_HEADER) ?? version;
  tellOnce({
    status: "deprecated",
    message: `This copy of Quillmere (${version}) will soon stop working with the service. The newest is ${latest}. To update: ${upgradeLine}`,
  });
}

function tellOnce(notice: ClientNotice): void {
  if (told.has(notice.status)) return;
  told.add(notice.status);
  tell(notice);
}

/** Positive when the first version is newer, 0 when both are equal. Takes the form "1.20.3". */
export function compareClientVersions(first: string, second: string): number {
  const [a, b] = [versionParts(first), versionParts(second)];
  return a.major - b.major || a.minor - b.minor || a.patch - b.patch;
}

function versionParts(version: string) {
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)$/.exec(version) ?? [];
  if (patch === undefined) throw new Error(`"${version}" is no version of the form 1.2.3.`);
  return { major: Number(major), minor: Number(minor), patch: Number(patch) };
}
