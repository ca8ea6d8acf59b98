import { expect, test, vi } from "vitest";
import { helperCommand } from "./helper-command.ts";

/**
 * Any object of macOS: each member is another one, and a call is noted with its name. `answers` are
 * the members whose value counts.
 */
function systemObject(calls: [string, ...unknown[]][], answers: Record<string, unknown>): object {
  const object: object = new Proxy(() => {}, {
    get(_target, member) {
      if (typeof member !== "string") return undefined;
      return member in answers ? answers[member] : called(member);
    },
  });
  const called = (name: string) =>
    new Proxy(() => {}, {
      get: (_target, member) => Reflect.get(object, member),
      apply(_target, _self, values) {
        calls.push([name, ...values]);
        return object;
      },
    });
  return object;
}

/** Runs the very text that `osascript` gets. */
function start() {
  const calls: [string, ...unknown[]][] = [];
  const methods: Record<string, { implementation: (sent: object) => void }> = {};
  const exit = vi.fn();
  const heard = { js: "" };
  const $ = systemObject(calls, { exit, initWithDataEncoding: () => heard, pixelsWide: 32 });
  const ObjC = {
    import() {},
    registerSubclass: (described: { methods: object }) => Object.assign(methods, described.methods),
  };
  const source = helperCommand("darwin").command.at(-1);
  new Function("ObjC", "$", `${source}`)(ObjC, $);
  return {
    exit,
    read(text: string) {
      heard.js = text;
      methods["read:"]?.implementation(Object($));
    },
    choose: (tag: number) => methods["choose:"]?.implementation({ tag }),
    calls: (name: string) => calls.filter(([called]) => called === name).map(([, ...rest]) => rest),
  };
}

const item = { kind: "normal", key: "", enabled: true, checked: false, items: [] };

test("the menu bar of a Mac shows what it reads, in pieces too, and tells what was chosen", () => {
  const { calls, choose, exit, read } = start();
  const items = [
    { ...item, id: 1, label: `Say "hello" & $(go)`, enabled: false },
    { ...item, id: 2, kind: "separator" },
    { ...item, id: 3, label: "Agents", items: [{ ...item, id: 4, label: "One", checked: true }] },
  ];
  const images = [{ scale: 2, png: "AAAA" }];
  const tray = { images, isTemplate: true, tooltip: "Watching", title: "Quillmere", items };
  const line = `${JSON.stringify({ tray })}\n`;
  read(line.slice(0, 100));
  expect(calls("setMenu")).toEqual([]);
  read(line.slice(100));
  expect(calls("setMenu")).toHaveLength(1);
  expect(calls("initWithTitleActionKeyEquivalent").map(([title]) => title)).toEqual([
    `Say "hello" & $(go)`,
    "Agents",
    "One",
  ]);
  expect(calls("setTag")).toEqual([[1], [3], [4]]);
  expect(calls("setEnabled")).toEqual([[false], [true], [true]]);
  expect(calls("setState")).toEqual([[0], [0], [1]]);
  expect(calls("NSMakeSize")).toContainEqual([16, 16]);

  choose(4);
  expect(calls("initWithUTF8String")).toEqual([['{"item":4}\n']]);
  expect(exit).not.toHaveBeenCalled();
  read("");
  expect(exit).toHaveBeenCalledWith(0);
});
