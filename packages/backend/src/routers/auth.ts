import { hostedOnly } from "../refusal.ts";
import type { Router } from "./router.ts";

export const authRouter: Router = {
  open: {
    "auth.cliConfig": ({ signIn }) => {
      if (!signIn) throw hostedOnly();
      return signIn;
    },
  },
};
