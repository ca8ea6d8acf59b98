import { build } from "vite";
import { beforeAll, expect, test } from "vitest";
import type { Bridge, PreferencesBridge } from "../shared/bridge.ts";
import { IPC } from "../shared/channels.ts";

let script = "";
beforeAll(async () => {
  const configFile = `${import.meta.dirname}/../../vite.config.ts`;
  const built = await build({
    configFile,
    mode: "bridge",
    logLevel: "error",
    build: { write: false },
  });
  const [output] = [built].flat();
  if (output && "output" in output) script = output.output[0].code;
});

interface Globals {
  quillmere: Bridge;
  quillmerePrefs: PreferencesBridge;
}

/** Runs the built script as the page host does. */
function page({ platform = "linux", startArguments = [""] } = {}) {
  const sent: unknown[][] = [];
  const listeners = new Set<{ channel: string; listener: (...args: unknown[]) => void }>();
  const globals: Partial<Globals> = {};
  const scope = {
    request: async (...message: unknown[]) => void sent.push(message),
    send: (...message: unknown[]) => void sent.push(message),
    on: (channel: string, listener: () => void) => {
      const entry = { channel, listener };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    expose: (name: string, object: object) => Object.assign(globals, { [name]: object }),
    startArguments,
    platform,
  };
  new Function(...Object.keys(scope), script)(...Object.values(scope));
  const push = (channel: string, ...args: unknown[]) => {
    for (const entry of [...listeners]) if (entry.channel === channel) entry.listener(...args);
  };
  const { quillmere, quillmerePrefs } = globals;
  if (!quillmere || !quillmerePrefs) throw new Error("The script exposed nothing.");
  return { quillmere, quillmerePrefs, sent, listeners, push };
}

function callAll(group: object): void {
  for (const member of Object.values(group)) {
    if (typeof member === "function") member();
    else if (typeof member === "object") callAll(member);
  }
}

test("the bridge reaches every channel", () => {
  const { quillmere, sent, listeners } = page({ startArguments: ["--quillmere-dictation=1"] });
  const end = quillmere.api.stream("/wendrel/turn", {}, () => {});
  callAll(quillmere);
  end();
  const used = [...sent.map(([channel]) => channel), ...[...listeners].map((each) => each.channel)];
  expect(new Set(used)).toEqual(new Set(Object.values(IPC)));
});

test("what is fixed comes from the start arguments", () => {
  const startArguments = ["--other", "--quillmere-version=1.2.3", "--quillmere-vibrancy=1"];
  expect(page({ startArguments }).quillmere).toMatchObject({ version: "1.2.3", vibrancy: true });
  const { quillmere } = page();
  expect(quillmere).toMatchObject({ platform: "linux", version: "0.0.0", vibrancy: false });
  expect(quillmere).not.toHaveProperty("startDictation");
});

test("arguments that were left out reach the channel in their one form", () => {
  const { quillmere, sent } = page();
  const { shell, issues, team, teammatesLive, why } = quillmere;
  void shell.signIn();
  void shell.signIn(JSON.parse('{"chooseAccount":"yes"}'));
  void shell.signIn({ chooseAccount: true });
  void issues.sync(JSON.parse("1"));
  void team.localTeam();
  void team.addKey("key");
  void teammatesLive.list();
  void why.forkSession("s1");
  expect(sent).toEqual([
    [IPC.shellSignIn, false],
    [IPC.shellSignIn, false],
    [IPC.shellSignIn, true],
    [IPC.issuesSync, false],
    [IPC.localTeamView, false],
    [IPC.teamAddKey, "key", null],
    [IPC.teammatesLive, null],
    [IPC.whyForkSession, "s1", undefined, null, null],
  ]);
});

test("two listeners hear each push until they are removed", () => {
  const { quillmere, push } = page();
  const heard: unknown[] = [];
  const listener = (line: string) => heard.push(line);
  const off = quillmere.local.onEnableLine(listener);
  quillmere.local.onEnableLine(listener);
  push(IPC.localEnableLine, "both");
  off();
  push(IPC.localEnableLine, "one");
  expect(heard).toEqual(["both", "both", "one"]);
});

test("a link that comes before the first screen opens on it, once", () => {
  const { quillmere, push } = page();
  push(IPC.navigate, { kind: "inbox" });
  push(IPC.navigate, { kind: "issues" });
  const heard: unknown[] = [];
  const off = quillmere.navigation.onNavigate((route) => heard.push(route));
  expect(heard).toEqual([{ kind: "issues" }]);
  off();
  quillmere.navigation.onNavigate((route) => heard.push(route));
  push(IPC.navigate, { kind: "home" });
  expect(heard).toEqual([{ kind: "issues" }, { kind: "home" }]);
});

test("a stream hears its own frames up to the last one", () => {
  const { quillmere, sent, listeners, push } = page();
  const frames: unknown[] = [];
  const end = quillmere.api.stream("/wendrel/turn", { q: 1 }, (frame) => frames.push(frame));
  const [channel, id, ...rest] = sent[0] ?? [];
  expect([channel, ...rest]).toEqual([IPC.apiStreamStart, "/wendrel/turn", { q: 1 }]);
  push(IPC.apiStreamFrame, "other", { kind: "end" });
  push(IPC.apiStreamFrame, id, { kind: "data", value: 1 });
  push(IPC.apiStreamFrame, id, { kind: "end" });
  push(IPC.apiStreamFrame, id, { kind: "end" });
  end();
  expect(frames).toEqual([{ kind: "data", value: 1 }, { kind: "end" }]);
  const left = [...listeners].filter((each) => each.channel === IPC.apiStreamFrame);
  expect({ sent: sent.length, left }).toEqual({ sent: 1, left: [] });
});

test("a stream that the page ends is cancelled once", () => {
  const { quillmere, sent, push } = page();
  const frames: unknown[] = [];
  const end = quillmere.api.stream("/wendrel/turn", {}, (frame) => frames.push(frame));
  end();
  end();
  const id = sent[0]?.[1];
  push(IPC.apiStreamFrame, id, { kind: "end" });
  expect(sent.slice(1)).toEqual([[IPC.apiStreamCancel, id]]);
  expect(frames).toEqual([]);
});

test("the preferences window has its own four channels", () => {
  const { quillmerePrefs, sent, push } = page();
  const heard: unknown[] = [];
  quillmerePrefs.onConfig((config) => heard.push(config));
  push("prefs:config", { v: 1, repos: [] });
  void quillmerePrefs.getConfig();
  void quillmerePrefs.addRepo();
  void quillmerePrefs.removeRepo("/a");
  expect(heard).toEqual([{ v: 1, repos: [] }]);
  expect(sent).toEqual([["prefs:get"], ["prefs:add-repo"], ["prefs:remove-repo", "/a"]]);
});
