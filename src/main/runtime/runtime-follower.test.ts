import { expect, test } from "vitest";
import type { ShellAuth } from "../../shared/shell-state.ts";
import { runtimeFollower } from "./runtime-follower.ts";

const shown = (auth: ShellAuth, apiUrl = "https://api.acme.example") => ({
  backend: "hosted" as const,
  apiUrl,
  auth,
});
const signedIn = (id: string) =>
  shown({ status: "signed-in", user: { id, name: null, email: null } });

test("the runtime restarts for another account or API, not for a sign-in that is under way", () => {
  let restarts = 0;
  const follow = runtimeFollower(signedIn("ana"), () => {
    restarts += 1;
  });
  const restartsAfter = (state: Parameters<typeof follow>[0]) => {
    follow(state);
    return restarts;
  };
  expect(restartsAfter(signedIn("ana"))).toBe(0);
  expect(restartsAfter(shown({ status: "signing-in" }))).toBe(0);
  expect(restartsAfter(signedIn("ana"))).toBe(0);
  expect(restartsAfter(signedIn("ben"))).toBe(1);
  expect(restartsAfter(shown({ status: "signed-out" }))).toBe(2);
  expect(restartsAfter(shown({ status: "signed-out" }, "https://api-eu.acme.example"))).toBe(3);
});
