import type { ShellState, ShellUser } from "../../shared/shell-state.ts";
import { testState } from "../test-bridge.ts";

export const ada: ShellUser = { id: "user_1", name: "Ada Moreno", email: "ada@example.com" };

export const harbour = { orgId: "org_H", name: "Harbour" };
export const fernhill = { orgId: "org_F", name: "Fernhill" };

/** Nobody signed in, looking at Local, on a computer that could show Cloud too. */
export const localState = (changes: Partial<ShellState> = {}): ShellState =>
  testState({
    available: { local: true, hosted: true },
    apiUrl: "https://api.example.com",
    workspace: { id: null, name: null },
    ...changes,
  });

/** Ada, looking at her hosted workspace. */
export const cloudState = (changes: Partial<ShellState> = {}): ShellState =>
  localState({
    backend: "hosted",
    auth: { status: "signed-in", user: ada },
    hostedAccount: ada,
    ...changes,
  });
