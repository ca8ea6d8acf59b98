import { type ComponentType, createContext, type ReactNode, useContext, useMemo } from "react";
import { formatShortcut } from "../keyboard/shortcuts.ts";
import type { MenuEntry } from "../menus/entries.ts";
import { openEntriesFor } from "../menus/open-entries.ts";

/** What screens with issues ask of the app around them. */
export interface IssuesHost {
  open: (href: string) => void;
  /** Opens it in a tab behind the current one. */
  openInBackground?: (href: string) => void;
  openInNewTab?: (href: string) => void;
  /** The first entries of the menu on something with an address. */
  openEntries?: (href: string) => MenuEntry[];
  /** A combination as the reader's keyboard labels it. */
  formatKey?: (combo: string) => string;
  /** What a running session does right now, in one line. */
  LiveLine?: ComponentType<{ sessionId: string }>;
}

type FullHost = IssuesHost & Required<Pick<IssuesHost, "openEntries" | "formatKey">>;

const withDefaults = (host: IssuesHost): FullHost => ({
  ...host,
  openEntries: host.openEntries ?? openEntriesFor(host),
  formatKey: host.formatKey ?? ((combo) => formatShortcut(combo, "mac")),
});

/** Without an app around them each place is a page of its own. */
const IssuesHostContext = createContext(
  withDefaults({ open: (href) => globalThis.location?.assign(href) }),
);

export function IssuesHostProvider({ host, children }: { host: IssuesHost; children: ReactNode }) {
  const full = useMemo(() => withDefaults(host), [host]);
  return <IssuesHostContext value={full}>{children}</IssuesHostContext>;
}

export const useIssuesHost = () => useContext(IssuesHostContext);
