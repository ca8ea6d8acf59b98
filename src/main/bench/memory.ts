import { setTimeout as pause } from "node:timers/promises";
import { eventually } from "@quillmere/desktop-host/test-wait.ts";
import { TestHome } from "../cli/test-home.ts";
import { FAST_MINUTE_MS, TestApp } from "../test-app/test-app.ts";

export const name = "memory of the background process after an hour of polling";
export const goal = 1.2;

/** What a window that shows a session asks in a minute. */
const POLL_A_MINUTE = `async () => {
  const ask = async (path, input) => (await quillmere.api.query(path, input)).data;
  const { sessions: [{ sessionId }] } = await ask("sessions.list", { limit: 50 });
  let since = null;
  for (let second = 0; second < 60; second += 2) {
    since = (await ask("terminal.page", { sessionId, since })).cursor ?? since;
    if (second % 5 > 1) continue;
    await Promise.all([ask("sessions.list", { limit: 50 }), ask("attention.queue", {})]);
  }
}`;

/** An hour in a hurry, with a new session every few minutes. */
export async function ratio(): Promise<number> {
  const home = new TestHome();
  const [tool = ""] = home.tool.args;
  const app = new TestApp({ ...home.env, QUILLMERE_CLI_PATH: tool }, [], "fast/main.ts");
  try {
    const harbor = home.repository("harbor");
    const repositories = [{ path: harbor, share: null }];
    const plan = JSON.stringify({ backend: "local", repositories, subscription: null });
    await app.inPage("() => quillmere.shell.setUpLocal()");
    await app.inPage(`() => quillmere.local.enableRepositories(${plan})`);
    home.session(harbor, "Draw the map");
    await eventually(() => app.inPage(POLL_A_MINUTE)); // once the session is saved
    await passMinute(app);
    const afterMinute = await usedBytes(app);
    for (let minute = 1; minute < 60; minute++) {
      if (minute % 5 === 0) home.session(harbor, `Draw map ${minute}`);
      await passMinute(app);
    }
    return (await usedBytes(app)) / afterMinute;
  } finally {
    app.process.kill("SIGTERM");
    await app.ended();
    home.remove();
  }
}

async function passMinute(app: TestApp): Promise<void> {
  await Promise.all([app.inPage(POLL_A_MINUTE), pause(FAST_MINUTE_MS)]);
}

async function usedBytes(app: TestApp): Promise<number> {
  return Number(await app.inPage("() => { gc(); return process.memoryUsage().heapUsed; }", "none"));
}
