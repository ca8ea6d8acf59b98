import {
  type AppAction,
  appShortcut,
  formatShortcut,
  type Platform,
  platformOf,
} from "./shortcuts.ts";

/** The reader's platform. It never changes while the page lives, so nothing is watched. */
export function usePlatform(): Platform {
  return typeof navigator === "undefined" ? "mac" : platformOf(navigator);
}

type ShortcutProps = { combo: string } | { action: AppAction };

/** The keys of a combination, or of one of the web app's actions, as plain text. */
export function Shortcut(props: ShortcutProps) {
  const platform = usePlatform();
  return formatShortcut("combo" in props ? props.combo : appShortcut(props.action), platform);
}
