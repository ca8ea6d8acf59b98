import { originOf } from "../read-models/wendrel-origins.ts";
import type { Router } from "./router.ts";

export const wendrelRouter: Router = { main: { "wendrel.origin": originOf } };
