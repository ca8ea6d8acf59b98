import { type IssuesHost, IssuesHostProvider } from "@quillmere/ui/issues/issues-host.tsx";
import { usePlatform } from "@quillmere/ui/keyboard/shortcut.tsx";
import { formatShortcut } from "@quillmere/ui/keyboard/shortcuts.ts";
import { type ReactNode, useMemo } from "react";
import { openHref, useDesktopOpenEntries } from "../lib/open-entries.ts";
import { useBridge, useNavigate } from "../shell/shell-context.ts";

/** Stands around every screen with issues in this window. */
export function DesktopIssuesHost({ children }: { children: ReactNode }) {
  const navigate = useNavigate();
  const bridge = useBridge();
  const openEntries = useDesktopOpenEntries();
  const platform = usePlatform();
  const host = useMemo((): IssuesHost => {
    const window = { navigate, bridge };
    return {
      open: (href) => openHref(href, window),
      openInBackground: (href) => openHref(href, window, { newTab: true, background: true }),
      openInNewTab: (href) => openHref(href, window, { newTab: true }),
      openEntries,
      formatKey: (combo) => formatShortcut(combo, platform),
    };
  }, [navigate, bridge, openEntries, platform]);
  return <IssuesHostProvider host={host}>{children}</IssuesHostProvider>;
}
