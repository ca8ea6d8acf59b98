import {
  changeEnabledRepositories,
  readEnabledRepositories,
} from "@quillmere/api-client/enabled-repositories.ts";
import { MadeHome } from "@quillmere/capture/test-home.ts";
import { expect, onTestFinished, test } from "vitest";
import { noteNewNames } from "./repository-name.ts";

test("a repository that gets its remote later is known by it then", async () => {
  const computer = new MadeHome();
  onTestFinished(() => computer.remove());
  const { env, repository: root } = computer;
  const names = () => readEnabledRepositories(env).map(({ repository }) => repository);
  computer.git("remote", "remove", "origin");
  changeEnabledRepositories(env, () => [{ root }]);
  await noteNewNames(env);
  expect(names()).toEqual([undefined]);

  computer.git("remote", "add", "origin", "git@git.example.com:sam/harbor-log.git");
  await noteNewNames(env);
  expect(names()).toEqual(["sam/harbor-log"]);
});
