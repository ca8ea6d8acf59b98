// biome-ignore-start lint/style/noRestrictedImports: the real app, tool and daemon run beside the test
import { MadePerson } from "@quillmere/cli/made-person.ts";
import { browserOf, processesWith } from "@quillmere/desktop-host/test-processes.ts";
import { eventually, PATIENCE_MS } from "@quillmere/desktop-host/test-wait.ts";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildApp } from "../../scripts/build.ts";
import { TestApp } from "../main/test-app/test-app.ts";

// biome-ignore-end lint/style/noRestrictedImports: see above

vi.setConfig({ testTimeout: 4 * PATIENCE_MS, hookTimeout: 4 * PATIENCE_MS });

const ada = new MadePerson();
const { home } = ada.computer;
let app: TestApp;
beforeAll(buildApp);
afterAll(async () => {
  app.process.kill("SIGKILL");
  await isOver();
  await ada.leave();
});

const isOver = () => eventually(() => expect(processesWith(`--user-data-dir=${home}`)).toEqual([]));

test("words that were typed outlive a crash of the browser", async () => {
  expect((await ada.run(["enable", "--local"])).status).toBe(0);
  app = new TestApp(ada.env);
  await eventually(() => app.inPage(`() => (${writePrompt})("Half a thought")`));
  await eventually(async () => expect(await app.inPage(`${writtenToDisk}`)).toContain("Half a"));
  process.kill(browserOf(home), "SIGKILL");
  app.process.kill("SIGKILL");
  await isOver();

  app = new TestApp(ada.env);
  await eventually(async () =>
    expect(await app.inPage(`() => (${writePrompt})("")`)).toBe("Half a thought"),
  );
});

/** Opens New session and types there; answers what stands in the box. Runs in the page. */
function writePrompt(words: string): string {
  const find = () => document.querySelector<HTMLTextAreaElement>("[aria-label=Prompt]");
  const press = { code: "KeyN", ctrlKey: true, bubbles: true, cancelable: true };
  if (!find()) document.body.dispatchEvent(new KeyboardEvent("keydown", press));
  const box = find();
  if (!box) throw new Error("New session is not open yet.");
  box.focus();
  if (words !== "") document.execCommand("insertText", false, words);
  return box.value;
}

/** Runs in the page. */
async function writtenToDisk(): Promise<string> {
  const answerOf = <Value>(request: IDBRequest<Value>) =>
    new Promise<Value>((resolve) => {
      request.onsuccess = () => resolve(request.result);
    });
  const database = await answerOf(indexedDB.open("quillmere.drafts"));
  const drafts = await answerOf(database.transaction("drafts").objectStore("drafts").getAll());
  database.close();
  return JSON.stringify(drafts);
}
