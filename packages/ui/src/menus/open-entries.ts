import { copyText } from "./copy-text.ts";
import type { MenuEntry } from "./entries.ts";

/** What a window can do with an address of the app. */
export interface OpenHost {
  open: (href: string) => void;
  /** Opens it in a tab behind the current one. */
  openInBackground?: (href: string) => void;
  openInWindow?: (href: string) => (() => void) | undefined;
  /** What "Copy link" puts on the clipboard. */
  linkFor?: (href: string) => string | null | undefined;
}

/** The first entries of every menu on something that has an address. */
export function openEntriesFor(host: OpenHost): (href: string) => MenuEntry[] {
  const { open, openInBackground, openInWindow, linkFor } = host;
  return (href) => {
    const openWindow = openInWindow?.(href);
    const link = linkFor?.(href);
    return [
      { label: "Open", testId: "menu-open", onSelect: () => open(href) },
      openInBackground
        ? {
            label: "Open in new tab",
            testId: "menu-open-tab",
            onSelect: () => openInBackground(href),
          }
        : [],
      openWindow
        ? { label: "Open in new window", testId: "menu-open-window", onSelect: openWindow }
        : [],
      link
        ? { label: "Copy link", testId: "menu-copy-link", onSelect: () => void copyText(link) }
        : [],
    ].flat();
  };
}
