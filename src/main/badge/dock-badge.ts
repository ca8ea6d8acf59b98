import type { DesktopHost } from "@quillmere/desktop-host/host.ts";

const MAX_COUNT = 9_999;
const DOT_SIZE = 16;
/** Blue, green, red: the order of the taskbar's pictures. */
const DOT_COLOR = [59, 59, 217];

/** Shows how many things need the person: on the dock icon, or as a dot over the taskbar button. */
export function dockBadge({
  windows,
  system,
}: Pick<DesktopHost, "windows" | "system">): (count: unknown) => void {
  let dot: Uint8Array | undefined;
  return (value) => {
    const count = badgeValue(value);
    if (count === undefined) throw new Error(`A badge is a whole number from 0 to ${MAX_COUNT}.`);
    if (system.facts.platform !== "win32") {
      system.setBadge(count);
      return;
    }
    dot ??= dotBitmap();
    for (const window of windows.all()) {
      if (count > 0) window.setOverlay(dot, `${count} need you`);
      else window.setOverlay(null, "");
    }
  };
}

function badgeValue(value: unknown): number | undefined {
  const isCount = typeof value === "number" && Number.isInteger(value);
  return isCount && value >= 0 && value <= MAX_COUNT ? value : undefined;
}

/** A red dot with a soft edge, four bytes a pixel, rows from the top. */
export function dotBitmap(): Uint8Array {
  const center = (DOT_SIZE - 1) / 2;
  const radius = DOT_SIZE / 2 - 1;
  const pixels = Array.from({ length: DOT_SIZE ** 2 }, (_, at) => {
    const distance = Math.hypot((at % DOT_SIZE) - center, Math.floor(at / DOT_SIZE) - center);
    const cover = Math.min(1, Math.max(0, radius + 0.5 - distance));
    return [...DOT_COLOR, Math.round(255 * cover)];
  });
  return Uint8Array.from(pixels.flat());
}
