import type { Route } from "@quillmere/schema/places.ts";
import { webLink } from "@quillmere/ui/links/hrefs.ts";
import type { MenuEntry } from "@quillmere/ui/menus/entries.ts";
import { openEntriesFor } from "@quillmere/ui/menus/open-entries.ts";
import { useMemo } from "react";
import type { Bridge } from "../../shared/bridge.ts";
import { deepLinkFor, parseDeepLink } from "../../shared/deep-links.ts";
import { targetForHref } from "../../shared/routes.ts";
import type { ShellState } from "../../shared/shell-state.ts";
import type { NavigateOptions } from "../shell/navigation.ts";
import { useBridge, useNavigate, useShell } from "../shell/shell-context.ts";
import { quietly } from "./quietly.ts";

export interface OpenHrefHost {
  navigate: (route: Route, options?: NavigateOptions) => void;
  bridge: Pick<Bridge, "openExternal"> & { shell: Pick<Bridge["shell"], "openInBrowser"> };
}

/**
 * Follows any address: a screen opens in the window, a page that only the web app has in the browser,
 * everything else with the system's own program for it.
 */
export function openHref(href: string, host: OpenHrefHost, options?: NavigateOptions): void {
  const { navigate, bridge } = host;
  const target = targetForHref(href);
  const route = target.kind === "external" ? parseDeepLink(target.url) : routeOf(href);
  if (route) navigate(route, options);
  else if (target.kind === "web") quietly(bridge.shell.openInBrowser(target.path));
  else quietly(bridge.openExternal(href));
}

function routeOf(href: string): Route | undefined {
  const target = targetForHref(href);
  return target.kind === "route" ? target.route : undefined;
}

/** What "Copy link" copies: an address for teammates, or on Local a link that only this app opens. */
export function desktopLinkFor(
  href: string,
  { backend, webUrl }: Pick<ShellState, "backend" | "webUrl">,
): string | undefined {
  return backend === "hosted" ? webLink(href, webUrl) : deepLinkOf(href);
}

/** Some places have no link of their own: what is written for them names nothing. */
function deepLinkOf(href: string): string | undefined {
  const route = routeOf(href);
  const link = route && deepLinkFor(route);
  return parseDeepLink(link) ? link : undefined;
}

/** The entries with which every menu on something that has an address begins. */
export function useDesktopOpenEntries(options?: NavigateOptions): (href: string) => MenuEntry[] {
  const navigate = useNavigate();
  const bridge = useBridge();
  const { backend, webUrl } = useShell();
  return useMemo(() => {
    const host = { navigate, bridge };
    return openEntriesFor({
      open: (href) => openHref(href, host, options),
      openInBackground: (href) => openHref(href, host, { newTab: true, background: true }),
      openInWindow: (href) => {
        const link = deepLinkOf(href);
        return link ? () => quietly(bridge.shell.openWindow(link)) : undefined;
      },
      linkFor: (href) => desktopLinkFor(href, { backend, webUrl }),
    });
  }, [navigate, bridge, backend, webUrl, options]);
}
