import type { System } from "@quillmere/desktop-host/host.ts";
import { complain } from "../log.ts";

/** Opens an address that the app itself chose or checked. Nobody waits: a failure is only logged. */
export function openOutside(system: Pick<System, "openOutside">, url: string): void {
  system.openOutside(url).catch((error) => complain(`[links] ${error}`));
}
