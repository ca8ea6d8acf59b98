import { neighborsOf } from "../sessions/neighbors.ts";
import type { Router } from "./router.ts";

export const graphRouter: Router = { main: { "graph.neighbors": neighborsOf } };
