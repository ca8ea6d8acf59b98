import type { Router } from "./router.ts";

export const metaRouter: Router = {
  main: {
    // Nothing here runs sessions in a cloud.
    "meta.capabilities": () => ({
      hostedRuntime: false,
      dispatchHarnesses: [],
      claudeOnPlatformKey: false,
    }),
  },
};
