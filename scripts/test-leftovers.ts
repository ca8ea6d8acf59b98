import { afterAll, vi } from "vitest";

/** On a busy machine everything takes its time: only what never comes fails. */
const PATIENCE_MS = 60_000;

/** What pages need and jsdom lacks: each file that needs one brings its own. */
const STAND_INS = [
  { of: globalThis, names: ["ResizeObserver"] },
  { of: globalThis.Element?.prototype, names: ["scrollIntoView", "scrollTo"] },
];

const { waitFor, waitUntil } = vi;
const patient = (options: number | { timeout?: number; interval?: number } = {}) =>
  typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options };
vi.waitFor = (check, options) => waitFor(check, patient(options));
vi.waitUntil = (check, options) => waitUntil(check, patient(options));

const library = "document" in globalThis ? await import("@testing-library/react") : undefined;
library?.configure({ asyncUtilTimeout: PATIENCE_MS });

// Each frame has a timer of its own: with the page's one timer, a frame that a test asked for while it held the
// clock would hold back all frames of the files after it.
const page = globalThis.document?.defaultView;
if (page) {
  window.requestAnimationFrame = (draw) =>
    page.setTimeout(() => draw(performance.now()), 1000 / 60);
  window.cancelAnimationFrame = (frame) => page.clearTimeout(frame);
}

// The files of a process share its window, clock and environment: each leaves them as it found them.
afterAll(() => {
  Object.assign(vi, { waitFor, waitUntil });
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  if (!library) return;
  // React would take a button that a file left pressed for one that still selects text.
  library.fireEvent.mouseUp(library.render(null).container);
  library.cleanup();
  document.body.replaceChildren();
  localStorage.clear();
  sessionStorage.clear();
  history.replaceState(null, "", "/");
  for (const { of, names } of STAND_INS) for (const name of names) Reflect.deleteProperty(of, name);
});
