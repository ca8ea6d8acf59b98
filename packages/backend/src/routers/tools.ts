import { invokeTool } from "../tools/invoke.ts";
import type { Router } from "./router.ts";

export const toolsRouter: Router = { writer: { "tools.invoke": invokeTool } };
