import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FakeDesktopHost } from "@quillmere/desktop-host/test-fake.ts";
import { expect, test } from "vitest";
import { ConfigFile } from "../shell/config-file.ts";
import { PreferencesWindow } from "./preferences-window.ts";

const folder = mkdtempSync(join(tmpdir(), "qm-prefs-"));

function openPreferences() {
  const host = new FakeDesktopHost();
  const config = new ConfigFile(`${folder}/config.json`, { warn: () => {} });
  const watched: string[][] = [];
  const preferences = new PreferencesWindow({
    host,
    config,
    isOwnUrl: (url) => url.endsWith("/preferences.html"),
    present: (window) => window.show(),
    mainWindow: () => undefined,
    onRepos: () => watched.push(config.current.repos),
  });
  preferences.show();
  const [window] = host.windows.all();
  if (!window) throw new Error("No window is open.");
  window.load();
  return { host, config, watched, preferences, window };
}

test("folders are added and removed at once, in the file and for the watchers", async () => {
  const { host, watched, window } = openPreferences();
  const repos = async (channel: string, argument?: string) =>
    (await window.request(channel, argument)) as { repos: string[] };
  host.answerNext({ folders: ["/code/harbor/"] });
  expect(await repos("prefs:add-repo")).toMatchObject({ repos: ["/code/harbor"] });
  expect(host.dialogLog[0]).toContain("Choose a repo for Quillmere to watch");
  host.answerNext({ folders: [] });
  expect(await repos("prefs:add-repo")).toMatchObject({ repos: ["/code/harbor"] });
  expect(watched).toEqual([["/code/harbor"]]);
  const saved = new ConfigFile(`${folder}/config.json`, { warn: () => {} });
  expect(saved.current.repos).toEqual(["/code/harbor"]);

  expect(await repos("prefs:remove-repo", "/code/harbor/")).toMatchObject({ repos: [] });
  expect(watched.at(-1)).toEqual([]);
  expect(window.sent.at(-1)).toMatchObject({ channel: "prefs:config", args: [{ repos: [] }] });
  rmSync(folder, { recursive: true, maxRetries: 10 });
});

test("there is one window, and no other page may change the list", async () => {
  const { host, preferences, window } = openPreferences();
  preferences.show();
  expect(host.windows.all()).toHaveLength(1);
  const asMainPage = window.requestAs("file:///app/renderer/index.html", "prefs:get");
  await expect(asMainPage).rejects.toThrow("Refused: not the preferences window.");
  window.close();
  preferences.show();
  expect(host.windows.all()).toHaveLength(1);
});
