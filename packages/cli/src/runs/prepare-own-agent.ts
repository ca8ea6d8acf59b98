import type { Surroundings } from "../command.ts";
import { dropEarlierPrograms, ensureOwnProgram, OWN_AGENT } from "../own-agent/own-program.ts";
import { RunActivity } from "./run-activity.ts";
import { type RunOrder, runningOrders } from "./run-order.ts";

const MB = 1_000_000;

/** Fetches our own agent's program for its first run. The session's people see how much has come. */
export async function prepareOwnAgent(
  order: RunOrder,
  folder: string,
  { env, platform, now }: Pick<Surroundings, "env" | "platform" | "now">,
): Promise<void> {
  const activity = new RunActivity(order, folder, env, now);
  let told = "";
  await ensureOwnProgram(env, platform, (fetched, whole) => {
    const much = whole ? `${Math.floor((fetched / whole) * 100)}% of ${mb(whole)}` : mb(fetched);
    if (much === told) return;
    told = much;
    const label = `Fetching Quillmere's agent, once: ${much}`;
    activity.show({ state: "tool", tool: { name: "fetch", category: "other", label } });
  });
  const orders = await runningOrders(env, platform);
  const others = orders.filter(({ request }) => request.requestId !== order.request.requestId);
  if (!others.some(({ request }) => request.harness === OWN_AGENT)) dropEarlierPrograms(env);
}

function mb(bytes: number): string {
  return `${Math.round(bytes / MB)} MB`;
}
