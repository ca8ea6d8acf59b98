import { weekRecap } from "../memory/recap.ts";
import type { Router } from "./router.ts";

export const memoryRouter: Router = { reader: { "memory.recap": weekRecap } };
