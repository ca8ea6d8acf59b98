import { listDocs } from "../read-models/docs.ts";
import type { Router } from "./router.ts";

export const docsRouter: Router = { reader: { "docs.list": listDocs } };
