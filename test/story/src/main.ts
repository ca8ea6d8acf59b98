import path from "node:path";
import { fill } from "./fernhill.ts";

const project = path.resolve(import.meta.dirname, "../../..");
const { eventCount, service } = await fill(process.env, project);
console.log(`${eventCount} events are in both logs. The service answers at ${service.url}`);
const end = () => void service.stop().finally(() => process.exit());
process.once("SIGINT", end).once("SIGTERM", end);
