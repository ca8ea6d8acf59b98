import type { Route } from "@quillmere/schema/places.ts";
import { restoreDrafts } from "@quillmere/ui/composer/drafts.ts";
import { attentionNow, onAttention } from "@quillmere/ui/live/attention.ts";
import { restoreStorage } from "@quillmere/ui/live/kept-storage.ts";
import { initialTabs, landingHref, type TabsState } from "@quillmere/ui/tabs/tab-set.ts";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { Bridge } from "../../shared/bridge.ts";
import { parseDeepLink } from "../../shared/deep-links.ts";
import { routeForHref } from "../../shared/routes.ts";
import type { ShellState } from "../../shared/shell-state.ts";
import { features } from "../features/registry.ts";
import { needsFirstRun } from "../features/setup/first-run-store.ts";
import { warn } from "../lib/log.ts";
import { App } from "../shell/app.tsx";
import { type Feature, featuresFor, mainFeatureFor } from "../shell/feature.ts";
import { isOpen } from "../shell/main-panel.tsx";
import { loadTabs } from "../shell/tabs-store.ts";

/** Draws the window as soon as its first shell state, its place and its tabs are known. */
export async function boot(bridge: Bridge): Promise<void> {
  const page = document.documentElement.dataset;
  page.platform = bridge.platform;
  if (bridge.vibrancy) page.vibrancy = "1";
  const noteAttention = () => {
    page.attention = attentionNow();
  };
  noteAttention();
  onAttention(noteAttention);

  const query = new URLSearchParams(location.search);
  const secondary = query.get("window") === "secondary";
  const frame = [loadFonts(), restoreDrafts(), ...featuresFor(features, "sidebar").map(preload)];
  const [initialState, asked] = await Promise.all([
    bridge.shell.getState(),
    secondary ? secondaryStart(query) : mainStart(bridge),
    restoreStorage().catch(() => warn("What a crash took of the settings stays lost.")),
  ]);
  const start = withFirstRun(initialState, asked);
  const screen = firstScreen(initialState, start);
  await Promise.allSettled([...frame, screen && preload(screen)]);
  const root = document.getElementById("root");
  if (!root) throw new Error("no #root");
  createRoot(root).render(
    <StrictMode>
      <App
        bridge={bridge}
        initialState={initialState}
        features={features}
        secondary={secondary}
        {...start}
      />
    </StrictMode>,
  );
}

/** A new person begins with first run, which else would take the place of another screen. */
function withFirstRun(state: ShellState, start: WindowStart): WindowStart {
  if (firstRoute(start).kind === "settings" || !needsFirstRun(state)) return start;
  return { ...start, initialRoute: { kind: "setup" } };
}

/** None while the workspace is out of reach. */
function firstScreen(state: ShellState, start: WindowStart): Feature | undefined {
  const route = firstRoute(start);
  return isOpen(route, state) ? mainFeatureFor(features, route) : undefined;
}

const firstRoute = ({ initialRoute, initialTabs: tabs = initialTabs() }: WindowStart): Route =>
  initialRoute ?? routeForHref(landingHref(tabs));

/** What the first frame shows is whole in it. A part that does not load says so there. */
const preload = async ({ Component }: Feature) => Component.preload?.();

/** Before the first text is drawn, which else would change its face a moment later. */
async function loadFonts(): Promise<void> {
  const tokens = getComputedStyle(document.documentElement);
  const families = ["--sans", "--mono"].map((name) => tokens.getPropertyValue(name).split(",")[0]);
  await Promise.allSettled(families.map((family) => document.fonts.load(`13px ${family}`)));
}

interface WindowStart {
  initialRoute?: Route;
  initialTabs?: TabsState;
}

/** Its place stands in its own address; the main window's waiting route is not for it. */
function secondaryStart(query: URLSearchParams): WindowStart {
  return {
    initialRoute: parseDeepLink(query.get("route")) ?? undefined,
    initialTabs: initialTabs(),
  };
}

/** Neither answer is worth an empty window. */
async function mainStart(bridge: Bridge): Promise<WindowStart> {
  const [route, tabs] = await Promise.allSettled([
    bridge.navigation.initialRoute(),
    loadTabs(bridge, warn),
  ]);
  return {
    initialRoute: route.status === "fulfilled" ? (route.value ?? undefined) : undefined,
    initialTabs: tabs.status === "fulfilled" ? tabs.value : undefined,
  };
}
