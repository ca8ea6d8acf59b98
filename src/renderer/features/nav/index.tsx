import { defineFeature } from "../../shell/feature.ts";
import { Nav } from "./nav.tsx";

export default defineFeature({ id: "nav", slot: "sidebar", order: 10, Component: Nav });
