// @vitest-environment jsdom
import { act, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import type { AppConfig } from "../../shared/app-config.ts";
import type { PreferencesBridge } from "../../shared/bridge.ts";
import { Preferences } from "./preferences.tsx";

const config = (...repos: string[]): AppConfig => ({ v: 1, repos });
const EMPTY = "No repos yet — add the projects you work in.";

test("the list follows each answer of the app, and a failed change leaves it", async () => {
  // Does nothing until the page registers its listener through onConfig. After that, calling it
  // plays a change that the app reports unasked.
  let push = (_: AppConfig) => {};
  const bridge: PreferencesBridge = {
    getConfig: async () => config(),
    // One press brings two repos, which shows that the page takes the list from the answer and
    // does not append to its own.
    addRepo: async () => config("/code/harbor", "/code/tides"),
    removeRepo: async (repo) => {
      if (repo === "/code/tides") {
        throw new Error(
          "Error invoking remote method 'prefs:remove-repo': Error: The disk is full.",
        );
      }
      return config("/code/tides");
    },
    onConfig: (listener) => {
      push = listener;
    },
  };
  // The text of a row runs its path and button label together, as in "/code/harborRemove". The
  // hint for an empty list is a list item too, so it counts as a row.
  const rows = () => screen.getAllByRole("listitem").map((row) => row.textContent);
  const press = (name: string) => act(async () => screen.getByRole("button", { name }).click());
  await act(async () => void render(<Preferences bridge={bridge} />));
  expect(rows()).toEqual([EMPTY]);
  await press("Add Repo");
  expect(rows()).toEqual(["/code/harborRemove", "/code/tidesRemove"]);
  await press("Remove /code/harbor");
  await press("Remove /code/tides");
  expect(rows()).toEqual(["/code/tidesRemove"]);
  // Only the inner message is left; the wrapping about the remote method is cut away.
  expect(screen.getByRole("alert").textContent).toBe("The disk is full.");
  act(() => push(config()));
  expect(rows()).toEqual([EMPTY]);
});
