import type { MenuItem, StandardAction } from "@quillmere/desktop-host/host.ts";
import type { Route } from "@quillmere/schema/places.ts";
import type { KeymapAction } from "@quillmere/session-runtime/keymap.ts";
import type { MenuCommand } from "../../shared/channels.ts";
import { acceleratorFor } from "./accelerator.ts";
import type { MenuActions } from "./menu-actions.ts";

export const SEPARATOR: MenuItem = { kind: "separator" };

/** What every app has. Without a label it gets the usual one. */
export function standard(does: StandardAction, label?: string): MenuItem {
  return label ? { does, label } : { does };
}

export function opens(label: string, route: Route, { openRoute }: MenuActions): MenuItem {
  return { label, click: () => openRoute(route) };
}

/** The menu itself answers the key. */
export function registered(label: string, action: KeymapAction, click: () => void): MenuItem {
  return { label, click, key: acceleratorFor(action), keyIs: "registered" };
}

/** The press goes to the window, whose key map runs the action; only a click comes here. */
export function rendererItem(
  label: string,
  action: KeymapAction,
  { command }: MenuActions,
  word: MenuCommand,
): MenuItem {
  return { label, click: () => command(word), key: acceleratorFor(action), keyIs: "shown" };
}
