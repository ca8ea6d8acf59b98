import { expect, test } from "vitest";
import { ada, cloudState, harbour, localState } from "../renderer/lib/test-state.ts";
import {
  hostedTabKeys,
  screensKey,
  sessionsWorkspaceKey,
  shellWorkspaceKey,
  sidebarWidthKey,
} from "./workspace-keys.ts";

const api = "https://api.example.com";
const signedOut = { hostedAccount: null };

test.each([
  ["local", "local", localState({ hostedAccount: ada })],
  ["local:org_H", "local:org_H", localState({ localWorkspace: harbour })],
  [`hosted:${api}:signed-out`, `hosted:${api}`, cloudState(signedOut)],
  [`hosted:${api}:user_1`, `hosted:${api}`, cloudState({ apiUrl: `${api}/v1` })],
  [`hosted:${api}:user_1:org_H`, `hosted:${api}:org_H`, cloudState({ hostedWorkspace: harbour })],
  ["hosted:none:signed-out", "hosted:none", cloudState({ ...signedOut, apiUrl: null })],
  ["hosted:odd:signed-out", "hosted:odd", cloudState({ ...signedOut, apiUrl: "odd" })],
])("the settings keep tabs as %s and a sidebar's width as %s", (tabs, sidebarWidth, state) => {
  expect([screensKey(state), sidebarWidthKey(state)]).toEqual([tabs, sidebarWidth]);
});

test("the tabs of an account that has gone are found from Local too", () => {
  const hostedWorkspaces = [{ ...harbour, role: null, signIn: false }];
  const state = localState({ hostedAccount: ada, hostedWorkspaces });
  expect(hostedTabKeys(state, { orgId: "org_F", userId: ada.id })).toEqual([
    `hosted:${api}:user_1`,
    `hosted:${api}:user_1:org_H`,
    `hosted:${api}:user_1:org_F`,
    `hosted:${api}`,
  ]);
});

test("a window finds again what it kept for a workspace", () => {
  const states = [localState(), localState({ localWorkspace: harbour })];
  expect(states.map(shellWorkspaceKey)).toEqual([`local:${api}`, `local:${api}:org_H`]);
  expect(states.map(sessionsWorkspaceKey)).toEqual(["local:default", `local:${api}:org_H`]);
});
