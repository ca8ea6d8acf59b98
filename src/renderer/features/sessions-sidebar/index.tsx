import { defineFeature } from "../../shell/feature.ts";
import { SessionsSidebar } from "./sessions-sidebar.tsx";
import { SessionsWatcher } from "./sessions-watcher.tsx";

export default [
  defineFeature({ id: "sessions-sidebar", slot: "sidebar", Component: SessionsSidebar }),
  // The sidebar can be closed; who waits for the person is told all the same.
  defineFeature({ id: "sessions-watcher", slot: "topBarActions", Component: SessionsWatcher }),
];
