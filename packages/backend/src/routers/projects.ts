import { projectRows } from "../read-models/projects.ts";
import type { Router } from "./router.ts";

export const projectsRouter: Router = { reader: { "projects.list": projectRows } };
