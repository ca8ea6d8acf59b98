import { openWithSessions } from "../test-app/many-sessions.ts";
import { openEmptyWindow } from "../test-app/measured-start.ts";
import { TestApp } from "../test-app/test-app.ts";

export const name = "start to the list of 5,000 sessions with no daemon running";
/** In times of an empty window. The daemon starts meanwhile. */
export const goal = 2.5;

const SESSIONS = 5000;
const ROUNDS = 5;

/** Settles with the time at which the first of the sessions was painted. */
const FIRST_SESSION = `() => new Promise((tell) => {
  const look = () => {
    const isThere = document.querySelector("main")?.textContent.includes("tide table");
    requestAnimationFrame(isThere ? () => tell(performance.timeOrigin + performance.now()) : look);
  };
  look();
})`;

export async function ratio(): Promise<number> {
  const { home, env, app, close } = await openWithSessions(SESSIONS);
  // The next starts are those of somebody who has set up.
  await app.inPage(`() => localStorage.setItem("quillmere.desktop.firstRun.v1", "done")`);
  await end(app);
  let yard = Infinity;
  let best = Infinity;
  for (let round = 0; round <= ROUNDS; round++) {
    home.run(["local", "stop"]);
    const beforeYard = performance.now();
    const window = await openEmptyWindow(process);
    yard = Math.min(yard, performance.now() - beforeYard);
    window.close();
    const startedAt = performance.timeOrigin + performance.now();
    const started = new TestApp(env, ["quillmere://sessions"]);
    const shownAt = Number(await started.inPage(FIRST_SESSION));
    // Node compiles the app's code in the first round.
    if (round > 0) best = Math.min(best, shownAt - startedAt);
    await end(started);
  }
  await close();
  return best / yard;
}

async function end(app: TestApp): Promise<void> {
  app.process.kill("SIGTERM");
  await app.ended();
}
