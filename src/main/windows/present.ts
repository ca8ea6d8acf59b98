import type { HostWindow } from "@quillmere/desktop-host/host.ts";
import { type LaunchMode, windowPresentation } from "../launch.ts";

/** Brings a window up as this launch allows: in front, without the focus, or not at all. */
export function present(window: HostWindow, mode: LaunchMode): void {
  const presentation = windowPresentation(mode);
  if (presentation === "hidden") return;
  if (window.state.minimized) window.restore();
  window.show(presentation === "inactive" ? "inactive" : "focus");
}
