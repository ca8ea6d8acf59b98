import type { Router } from "./router.ts";

export const healthRouter: Router = {
  open: {
    "health.ping": () => null,
  },
};
