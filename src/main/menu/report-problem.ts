import type { System } from "@quillmere/desktop-host/host.ts";

/** The support mailbox. The one place that names it. */
const SUPPORT_ADDRESS = "support@quillmere.example";

/** A new e-mail that says which app writes. */
export function problemMailUrl({
  version,
  platform,
}: Pick<System["facts"], "version" | "platform">) {
  const subject = encodeURIComponent("A problem with Quillmere");
  const body = encodeURIComponent(`Quillmere ${version} on ${platform}\n\n`);
  return `mailto:${SUPPORT_ADDRESS}?subject=${subject}&body=${body}`;
}
