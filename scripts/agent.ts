import path from "node:path";
import { goOnAs } from "./go-on-as.mjs";

const installer = "../packages/cli/src/scripted-agent/install/main.ts";
goOnAs(process.execPath, [path.join(import.meta.dirname, installer), ...process.argv.slice(2)]);
