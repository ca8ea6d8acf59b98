import type { SettingsSection } from "@quillmere/schema/settings-sections.ts";
import { LiveReadsProvider } from "@quillmere/ui/live/use-screen-data.tsx";
import { InOnePiece } from "@quillmere/ui/screen/in-one-piece.tsx";
import { SettingsFrame } from "@quillmere/ui/settings/settings-frame.tsx";
import type { ComponentType } from "react";
import { useNavigate, useRoute, useShell, useTabTitle } from "../../shell/shell-context.ts";
import { Account } from "./account.tsx";
import { General } from "./general.tsx";
import { Integrations } from "./integrations.tsx";
import { ModelKey } from "./model-key.tsx";
import { sectionFor, settingsNav } from "./sections.ts";
import { ThisMachine } from "./this-machine.tsx";
import { Usage } from "./usage.tsx";
import { Agents, Overview, People } from "./workspace.tsx";

const BODIES: Record<SettingsSection, ComponentType> = {
  general: General,
  "this-mac": ThisMachine,
  account: Account,
  "model-key": ModelKey,
  overview: Overview,
  people: People,
  agents: Agents,
  integrations: Integrations,
  usage: Usage,
};

/** The settings. They open signed out as well: this is where one signs in. */
export default function SettingsScreen() {
  const state = useShell();
  const route = useRoute();
  const navigate = useNavigate();
  useTabTitle({ title: "Settings" });
  const nav = settingsNav(state);
  const current = sectionFor(route.kind === "settings" ? route.section : undefined, nav);
  const Body = BODIES[current];
  return (
    // What a section has read is known until the settings are left.
    <LiveReadsProvider generation={state.generation} isReady>
      <SettingsFrame
        items={nav}
        current={current}
        onSelect={(section) => navigate({ kind: "settings", section }, { replace: true })}
      >
        <InOnePiece key={current}>
          <Body />
        </InOnePiece>
      </SettingsFrame>
    </LiveReadsProvider>
  );
}
