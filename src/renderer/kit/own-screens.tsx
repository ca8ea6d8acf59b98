/*
 * Draws the main panel with an empty feature list on three routes: home, a session and settings.
 * Each panel sits in a framed box of fixed height and has a test bridge of its own, which supplies
 * both the bridge and the first state of its shell provider.
 */
import type { Route } from "@quillmere/schema/places.ts";
import { useState } from "react";
import type { ShellState } from "../../shared/shell-state.ts";
import { MainPanel } from "../shell/main-panel.tsx";
import { ShellProvider } from "../shell/shell-provider.tsx";
import { TestBridge } from "../test-bridge.ts";
import { Framed, Group } from "./group.tsx";

const HOSTED: Partial<ShellState> = {
  backend: "hosted",
  available: { local: true, hosted: true },
  apiUrl: "https://api.quillmere.example",
  auth: {
    status: "signed-in",
    user: { id: "u1", name: "Ada Moreno", email: "ada@ledger.example" },
  },
};

/** What a window shows by itself, where no feature has a screen. */
export function OwnScreens() {
  return (
    <Group title="Places without a feature" wide>
      <OwnScreen route={{ kind: "home" }} />
      <OwnScreen route={{ kind: "session", id: "0d5c1f7e" }} />
      <OwnScreen route={{ kind: "settings" }} state={HOSTED} height={480} />
    </Group>
  );
}

interface OwnScreenProps {
  route: Route;
  state?: Partial<ShellState>;
  height?: number;
}

function OwnScreen({ route, state, height = 240 }: OwnScreenProps) {
  // The initializer function runs once per mount, so a new render keeps the same bridge and its
  // state. A `state` prop that changes later does not reach it. `getStatus` answers with a
  // download at 42 percent each time.
  const [background] = useState(
    () =>
      new TestBridge({
        state,
        members: { updates: { getStatus: async () => ({ status: "downloading", percent: 42 }) } },
      }),
  );
  return (
    <Framed>
      <div style={{ height }}>
        <ShellProvider
          bridge={background.bridge}
          initialState={background.state}
          initialRoute={route}
          secondary
        >
          <MainPanel features={[]} />
        </ShellProvider>
      </div>
    </Framed>
  );
}
