// biome-ignore-start lint/style/noRestrictedImports: the real app, its tool and a hosted service run beside the test
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { eventually, PATIENCE_MS } from "@quillmere/desktop-host/test-wait.ts";
import { HostedService } from "@quillmere/hosted/service.ts";
import { answerConsent } from "@quillmere/hosted/signed-in.ts";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { buildApp } from "../../../scripts/build.ts";
import { TestHome } from "../../main/cli/test-home.ts";
import { TestApp } from "../../main/test-app/test-app.ts";

// biome-ignore-end lint/style/noRestrictedImports: see above

vi.setConfig({ testTimeout: 4 * PATIENCE_MS, hookTimeout: 4 * PATIENCE_MS });

let home: TestHome;
let app: TestApp;
beforeAll(buildApp);
beforeEach(() => {
  home = new TestHome();
});
afterEach(async () => {
  app.process.kill("SIGTERM");
  await app.ended();
  home.remove();
});

function openApp(env: Record<string, string> = {}): void {
  const [tool = ""] = home.tool.args;
  app = new TestApp({ ...home.env, QUILLMERE_CLI_PATH: tool, ...env });
}

const shows = (words: string | RegExp) =>
  eventually(async () => expect(await app.inPage("() => document.body.innerText")).toMatch(words));

const click = (testId: string) =>
  app.inPage(`() => document.querySelector("[data-testid='${testId}']").click()`);

/** Keeps every line of a list that ever stood in the window. */
const keepLines = `() => {
  globalThis.lines = new Set();
  const read = () => document.querySelectorAll("ol li").forEach((line) => lines.add(line.textContent));
  new MutationObserver(read).observe(document.body, { subtree: true, childList: true });
}`;

test("on a new computer Local is set up from the title bar, and then shows", async () => {
  openApp();
  await shows("This build has no API configured.");
  await app.inPage(keepLines);
  await click("view-local");
  await shows("Use Quillmere Local on this Mac");
  await click("set-up-local");
  const shown = "() => document.querySelector('[data-testid=view-local]').ariaChecked";
  await eventually(async () => expect(await app.inPage(shown)).toBe("true"));
  expect(await app.inPage("() => [...lines]")).toEqual(
    expect.arrayContaining(["Setting up", "This device is set up for Quillmere Local."]),
  );
  expect(await app.inPage("() => document.querySelector('[role=dialog]')")).toBeNull();
});

test("the sign-in that the window offers leads to the person's workspace", async () => {
  const service = await HostedService.start();
  const ada = service.directory.addPerson("Ada Moreno");
  const workspace = service.directory.addWorkspace("Fernhill", [ada]);
  openApp({ QUILLMERE_API_URL: service.url, PATH: `${browserThatNotes()}:${home.env.PATH}` });

  await shows("Sign in to Quillmere");
  await click("sign-in");
  await shows("Finish signing in in your browser");
  await eventually(() => expect(existsSync(`${home.path}/opened`)).toBe(true));
  const consent = readFileSync(`${home.path}/opened`, "utf8").trim();
  await answerConsent(consent, { person: ada, workspace });
  await shows("Ada Moreno");
  await shows("Fernhill");
  await service.stop();
});

/** The person's browser only writes down what it was to open. Answers its folder. */
function browserThatNotes(): string {
  const folder = home.folder("bin");
  const script = `#!/bin/sh\necho "$1" > "$HOME/opening" && mv "$HOME/opening" "$HOME/opened"\n`;
  writeFileSync(`${folder}/xdg-open`, script, { mode: 0o755 });
  return folder;
}
