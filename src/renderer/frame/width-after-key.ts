import { clampSidebarWidth, SIDEBAR_WIDTH } from "../../shared/shell-state.ts";

/** The sidebar's width in px that a key on its edge asks for; undefined for every other key. */
export function widthAfterKey(
  { key, shiftKey }: Pick<KeyboardEvent, "key" | "shiftKey">,
  width: number,
): number | undefined {
  const step = shiftKey ? 32 : 8;
  if (key === "ArrowLeft") return clampSidebarWidth(width - step);
  if (key === "ArrowRight") return clampSidebarWidth(width + step);
  if (key === "Home") return SIDEBAR_WIDTH.min;
  return key === "End" ? SIDEBAR_WIDTH.max : undefined;
}
