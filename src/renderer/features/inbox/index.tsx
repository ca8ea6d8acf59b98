import { defineFeature } from "../../shell/feature.ts";
import { lazy } from "../../shell/lazy.tsx";
import { InboxWatcherFeature } from "./inbox-watcher.tsx";

export default [
  defineFeature({
    id: "inbox",
    slot: "main",
    routes: ["inbox"],
    Component: lazy(() => import("./inbox-screen.tsx")),
  }),
  // The one slot that stands whatever is open.
  defineFeature({
    id: "inbox-watcher",
    slot: "topBarActions",
    order: 1000,
    Component: InboxWatcherFeature,
  }),
];
