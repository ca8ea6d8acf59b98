import { resolve } from "node:path";
import { installScriptedAgent, isPlayed } from "../install.ts";

const [home, plays = "claude"] = process.argv.slice(2);

if (home && isPlayed(plays)) {
  console.log(`${plays} is played by ${installScriptedAgent(resolve(home), { plays })}`);
} else {
  console.error("Name the home folder, and perhaps the agent: npm run agent /tmp/ada codex");
  process.exitCode = 1;
}
