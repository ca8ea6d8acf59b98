import { invokeTool } from "../tools/invoke.ts";
import type { Router } from "./router.ts";

export const toolsRouter: Router = {
  writer: { "tools.invoke": invokeTool },
  after: {
    // What was forgotten leaves the docs that told of it.
    "tools.invoke": ({ openDocs }) => openDocs.tellChanges(),
  },
};
