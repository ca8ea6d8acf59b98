// biome-ignore-start lint/style/noRestrictedImports: the real app, its tool and a hosted service run beside the test
import { readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { packProgram } from "@quillmere/cli/release/pack-program.ts";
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

const press = (words: string) =>
  eventually(() =>
    app.inPage(`() => [...document.querySelectorAll("button, label")]
      .find((one) => one.textContent.includes(${JSON.stringify(words)}) && !one.ariaDisabled)
      .click()`),
  );

test("a new person keeps their work on this computer, and Home shows a session saved since", async () => {
  const harbor = home.repository("harbor");
  home.session(harbor, "Draw the map");
  openApp();
  await shows("Where should Quillmere keep your work?");
  await press("Use this computer");
  await shows("1 session, last used today");
  await press("harbor");
  await press("Save sessions in 1 repository");
  await press("Turn on saving");
  await press("Open Home");
  home.session(harbor, "Read the tables");
  await shows("Read the tables");
});

test("the sign-in that the window offers leads to the person's workspace", async () => {
  const service = await HostedService.start();
  const ada = service.directory.addPerson("Ada Moreno");
  const workspace = service.directory.addWorkspace("Fernhill", [ada]);
  home.session(home.repository("harbor"), "Draw the map");
  const PATH = [await browserThatNotes(), home.env.PATH].join(delimiter);
  openApp({ QUILLMERE_API_URL: service.url, PATH });

  await shows("Where should Quillmere keep your work?");
  await click("setup-sign-in-to-cloud");
  await shows("Finish signing in in your browser");
  const consent = await eventually(() => new URL(readFileSync(`${home.path}/opened`, "utf8")).href);
  await answerConsent(consent, { person: ada, workspace });
  await shows("Set up Fernhill");
  await press("Continue");
  await press("Skip for now");
  await shows("Ada Moreno");
  await shows("Fernhill");
  await service.stop();
});

/** The person's browser only writes down what it was to open. Answers the folder of the program that would start it. */
async function browserThatNotes(): Promise<string> {
  const folder = home.folder("bin");
  const main = join(folder, "notes.cjs");
  writeFileSync(
    main,
    `require("node:fs").writeFileSync(process.env.HOME + "/opened", process.argv.at(-1))`,
  );
  await packProgram(join(folder, process.platform === "win32" ? "rundll32.exe" : "xdg-open"), {
    main,
  });
  return folder;
}
