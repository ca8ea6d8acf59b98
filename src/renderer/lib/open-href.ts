import type { Bridge } from "../../shared/bridge.ts";
import { parseDeepLink } from "../../shared/deep-links.ts";
import { type HrefTarget, targetForHref } from "../../shared/routes.ts";
import type { NavigateOptions } from "../shell/navigation.ts";
import type { Navigate } from "../shell/shell-context.ts";
import { quietly } from "./quietly.ts";

export interface OpenHrefHost {
  navigate: (...step: Parameters<Navigate>) => void;
  bridge: Pick<Bridge, "openExternal" | "shell">;
}

/**
 * Follows any address: a screen opens in the window, a page that only the web app has in the browser,
 * everything else with the system's own program for it.
 */
export function openHref(href: string, host: OpenHrefHost, options?: NavigateOptions): void {
  const { navigate, bridge } = host;
  const target = targetForHref(href);
  const route = target.kind === "external" ? parseDeepLink(target.url) : routeOf(target);
  if (route) navigate(route, options);
  else if (target.kind === "web") quietly(bridge.shell.openInBrowser(target.path));
  else quietly(bridge.openExternal(href));
}

const routeOf = (target: HrefTarget) => (target.kind === "route" ? target.route : undefined);
