import type { Rect } from "@quillmere/desktop-host/host.ts";
import type { SavedBounds } from "../../shared/app-config.ts";

/** The smallest window of the app. */
export const WINDOW_MIN = { width: 760, height: 480 };

/** What must lie on a display for a person to take hold of the window, in pixels. */
const MIN_VISIBLE = { width: 120, height: 40 };
const MAX_ABOVE = 10;

/**
 * Where the main window opens again, or nothing for its usual place. A window whose display is gone
 * moves to the first one, the primary.
 */
export function restoredBounds(
  saved: SavedBounds | undefined,
  workAreas: Rect[],
): SavedBounds | undefined {
  const [primary] = workAreas;
  if (!saved || !primary) return undefined;
  if (workAreas.some((area) => isWithinReach(saved, area))) return saved;
  const width = Math.min(saved.width, primary.width);
  const height = Math.min(saved.height, primary.height);
  return {
    ...saved,
    x: primary.x + Math.round((primary.width - width) / 2),
    y: primary.y + Math.round((primary.height - height) / 2),
    width,
    height,
  };
}

function isWithinReach(window: Rect, area: Rect): boolean {
  const across =
    Math.min(window.x + window.width, area.x + area.width) - Math.max(window.x, area.x);
  const down =
    Math.min(window.y + window.height, area.y + area.height) - Math.max(window.y, area.y);
  return (
    across >= MIN_VISIBLE.width && down >= MIN_VISIBLE.height && window.y >= area.y - MAX_ABOVE
  );
}
