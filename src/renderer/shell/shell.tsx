import { placeOf } from "@quillmere/schema/places.ts";
import { platformOfBridge } from "@quillmere/ui/keyboard/shortcuts.ts";
import { TabBar } from "@quillmere/ui/tabs/tab-bar.tsx";
import { activeTab } from "@quillmere/ui/tabs/tab-set.ts";
import { tabLabel } from "@quillmere/ui/tabs/tab-words.ts";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import { SidebarFooter } from "../frame/sidebar-footer.tsx";
import { SidebarResizeHandle } from "../frame/sidebar-resize-handle.tsx";
import { SignInProvider } from "../frame/sign-in.tsx";
import { TitleBar } from "../frame/title-bar.tsx";
import { useKeptFocus } from "../frame/use-kept-focus.ts";
import { WorkspaceSwitcher } from "../workspace/workspace-switcher.tsx";
import styles from "./app-shell.module.css";
import { AppShell } from "./app-shell.tsx";
import { Contained } from "./contained.tsx";
import { type Feature, featuresFor } from "./feature.ts";
import { MainPanel } from "./main-panel.tsx";
import { MountedFeature } from "./mounted-feature.tsx";
import { useOverlays } from "./overlays.tsx";
import { usePlace, useRoute, useShell, useSidebar } from "./shell-context.ts";
import { ShortcutsDialog } from "./shortcuts-dialog.tsx";
import { useDesktopKeys } from "./use-desktop-keys.ts";
import { useRest } from "./use-rest.ts";
import { useScreenFocus } from "./use-screen-focus.ts";

export interface ShellProps {
  /** The bridge's word for the system. */
  platform: string;
  features: readonly Feature[];
}

/** The window's frame, filled from the features. Those start over with each generation. */
export function Shell({ platform, features }: ShellProps) {
  const { generation } = useShell();
  const route = useRoute();
  const isSetup = route.kind === "setup";
  const screen = useScreenFocus(usePlace());
  const tabs = useTabs();
  const tab = tabs && activeTab(tabs.state);
  const sidebar = useSidebar();
  const { openPalette } = useOverlays();
  useDesktopKeys(platform);
  useKeptFocus();
  useRest();

  const mounted = (slot: "sidebar" | "topBarActions") =>
    featuresFor(features, slot).map((feature) => (
      <MountedFeature key={`${feature.id}:${generation}`} feature={feature} />
    ));
  const sidebarFeatures = mounted("sidebar");
  return (
    <SignInProvider>
      <AppShell
        bare={isSetup}
        sidebarOpen={sidebar.open}
        sidebarWidth={sidebar.width}
        titleBar={<TitleBar platform={platform} actions={mounted("topBarActions")} />}
        sidebarHeader={<WorkspaceSwitcher inSidebar />}
        sidebar={
          sidebarFeatures.length > 0 ? (
            sidebarFeatures
          ) : (
            <p className={styles.empty}>Your sessions appear here.</p>
          )
        }
        sidebarFooter={<SidebarFooter />}
        sidebarResize={<SidebarResizeHandle />}
        main={
          <>
            {!isSetup && (
              <Contained>
                <TabBar host="desktop" onNewTab={() => openPalette("new-tab")} />
              </Contained>
            )}
            {/* biome-ignore lint/a11y/useSemanticElements: no part of a form */}
            <div
              ref={screen}
              role="group"
              aria-label={tab ? tabLabel(tab) : placeOf(route.kind).title}
              className={styles.screen}
              tabIndex={-1}
            >
              <MainPanel features={features} />
            </div>
          </>
        }
      />
      <ShortcutsDialog platform={platformOfBridge(platform)} />
    </SignInProvider>
  );
}
