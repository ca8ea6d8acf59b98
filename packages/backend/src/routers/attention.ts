import { attentionQueue } from "../attention/queue.ts";
import type { Router } from "./router.ts";

export const attentionRouter: Router = {
  main: {
    "attention.queue": attentionQueue,
  },
};
