import { afterAll, expect, test } from "vitest";
import { git } from "./git.ts";
import { MadeComputer } from "./made-computer.ts";

const computer = new MadeComputer();
afterAll(() => computer.remove());

test("an answer that a busy thread takes up too late is whole or none", async () => {
  const options = { folder: computer.repository, env: computer.env, timeoutMs: 50 };
  const answer = git(options, "rev-parse", "--show-toplevel").then(String, String);
  for (const since = Date.now(); Date.now() - since < 500; );
  expect([`${computer.repository}\n`, "Error: Git did not answer in time."]).toContain(
    await answer,
  );
});
