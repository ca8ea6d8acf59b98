import type { Route } from "@quillmere/schema/places.ts";
import { VisitContext } from "@quillmere/ui/screen/visit.ts";
import { useTabs } from "@quillmere/ui/tabs/tabs-provider.tsx";
import type { ShellState } from "../../shared/shell-state.ts";
import { Gate } from "../screens/gate.tsx";
import { ShellScreen } from "../screens/shell-screen.tsx";
import { type Feature, mainFeatureFor } from "./feature.ts";
import { MountedFeature } from "./mounted-feature.tsx";
import { useRoute, useShell, useShownVisit } from "./shell-context.ts";

/** Settings and setup open even while the workspace is out of reach. */
export const isOpen = ({ kind }: Route, { ready }: ShellState): boolean =>
  ready || kind === "settings" || kind === "setup";

/** The screen of the active tab. */
export function MainPanel({ features }: { features: readonly Feature[] }) {
  const state = useShell();
  const route = useRoute();
  const visit = useShownVisit();
  const isRestored = useTabs()?.isRestored;
  // No screen starts for the moment in which the saved tabs are still read.
  if (!isRestored) return null;

  if (!isOpen(route, state)) return <Gate state={state} />;
  const feature = mainFeatureFor(features, route);
  if (!feature) return <ShellScreen route={route} />;
  return (
    <VisitContext value={visit}>
      <MountedFeature key={`${feature.id} ${state.generation}`} feature={feature} />
    </VisitContext>
  );
}
