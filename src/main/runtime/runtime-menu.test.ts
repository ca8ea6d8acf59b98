import { RuntimeStatusRecord } from "@quillmere/schema/bridge/machine.ts";
import { expect, test } from "vitest";
import { runtimeMenuItems } from "./runtime-menu.ts";

const help = { install: "npm i codex", signIn: "codex login" };
const codex = { id: "codex", label: "Codex", help };

test.each([
  { agent: { ready: true, installed: true }, label: "Codex: ready" },
  {
    agent: { id: "quillmere", label: "Quillmere", missing: "Not signed in" },
    label: "Quillmere: built in, runs once Claude Code is signed in or an Anthropic key is set",
  },
  {
    agent: { saves: true, app: { name: "Codex", path: "/a" } },
    label: "Codex: Codex app found, sessions saved. To start runs here, copy: npm i codex",
    copies: "npm i codex",
  },
  {
    agent: { saves: true, missing: "Not installed" },
    label: "Codex: sessions found here, saved. To start runs here, copy: npm i codex",
    copies: "npm i codex",
  },
  {
    agent: { installed: true, missing: "Not signed in to Codex" },
    label: "Codex: sign in. Copy: codex login",
    copies: "codex login",
  },
  {
    agent: { missing: "Not installed" },
    label: "Codex: not installed. Copy: npm i codex",
    copies: "npm i codex",
  },
  { agent: { installed: true }, label: "Codex: installed, Quillmere does not start it yet" },
  { agent: {}, label: "Codex: not installed" },
])("the tray says what an agent needs: $label", ({ agent, label, copies }) => {
  const copied: string[] = [];
  const record = RuntimeStatusRecord.parse({
    runtimeId: "rt_0123456789",
    name: "Desk",
    harnesses: [{ ...codex, ...agent }],
  });
  const menu = runtimeMenuItems(
    { child: "running", record, blockedBy: undefined },
    { setAccepting: () => {}, promptAgain: () => {}, copy: (text) => copied.push(text) },
  );
  const item = menu.find((each) => each.label === "Agents on This Machine")?.items?.[0];
  expect(item?.label).toBe(label);
  expect(item?.enabled).toBe(copies === undefined ? false : undefined);
  item?.click?.();
  expect(copied).toEqual(copies === undefined ? [] : [copies]);
});
