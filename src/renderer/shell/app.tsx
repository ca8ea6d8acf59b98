import type { Route } from "@quillmere/schema/places.ts";
import { UiProvider } from "@quillmere/ui/links/link.tsx";
import type { TabsState } from "@quillmere/ui/tabs/tab-set.ts";
import type { Bridge } from "../../shared/bridge.ts";
import type { ShellState } from "../../shared/shell-state.ts";
import { CliNoticeCard } from "../frame/cli-notice-card.tsx";
import { Contained } from "./contained.tsx";
import { DesktopLink } from "./desktop-link.tsx";
import type { Feature } from "./feature.ts";
import { OverlayProvider } from "./overlays.tsx";
import { Shell } from "./shell.tsx";
import { ShellProvider } from "./shell-provider.tsx";

export interface AppProps {
  bridge: Bridge;
  initialState: ShellState;
  initialRoute?: Route;
  initialTabs?: TabsState;
  features: readonly Feature[];
  /** Opened for one place, beside the main window. */
  secondary?: boolean;
}

/** One window. */
export function App({ features, ...shell }: AppProps) {
  return (
    <Contained what="This window stopped working.">
      <ShellProvider {...shell}>
        <OverlayProvider>
          <UiProvider link={DesktopLink}>
            <Shell platform={shell.bridge.platform} features={features} />
          </UiProvider>
        </OverlayProvider>
      </ShellProvider>
      <CliNoticeCard cli={shell.bridge.cli} />
    </Contained>
  );
}
