import type { GitHubRepositoryRow } from "@quillmere/schema/procedures/github.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;
beforeAll(async () => {
  home = await startTestBackend();
});
afterAll(() => home.stop());

const hosted = () => ({ ...home.dana, workspace: { ...home.workspace, side: "hosted" as const } });

async function repositories(): Promise<Map<string, GitHubRepositoryRow>> {
  const status = await home.backend.call("github.status", undefined, hosted());
  return new Map(status.repositories.map((row) => [row.fullName, row]));
}

test("members manage what cloud sessions may open, but for what GitHub took away", async () => {
  const { backend } = home;
  const { append } = await backend.contextFor(hosted());
  const from = { repositoryId: 7, installationId: 1, private: true } as const;
  for (const fullName of ["acme/app", "acme/demo-shop", "acme/old", "acme/site"]) {
    const came = { fullName, ...from, via: "installation", connectedByLogin: "danamoe" } as const;
    await append("quillmere.github.repository_connected", came);
  }
  await append("quillmere.github.repository_added", { ...from, fullName: "acme/new" });
  home.clock.now += 1000;
  const gone = { fullName: "acme/old", byGitHub: true, gitHubChange: "deleted" } as const;
  await append("quillmere.github.repository_removed", gone);
  const renamed = { from: "acme/site", fullName: "acme/web", how: "renamed" } as const;
  await append("quillmere.github.repository_renamed", { ...renamed, repositoryId: 7 });

  expect([...(await repositories()).keys()]).toEqual([
    "acme/app",
    "acme/demo-shop",
    "acme/new",
    "acme/old",
    "acme/web",
  ]);
  expect((await repositories()).get("acme/web")).toMatchObject({
    connected: true,
    private: true,
    connectedBy: { name: "Dana" },
    connectedByLogin: "danamoe",
  });
  expect((await repositories()).get("acme/new")).toMatchObject({ available: true });
  expect((await repositories()).get("acme/demo-shop")?.sample).toBe(true);

  const change = <Input extends object>(path: string, input: Input) =>
    backend.call(path as "github.removeRepository", { fullName: "", ...input }, hosted());
  await change("github.markRepository", { fullName: "acme/app", mark: "default" });
  home.clock.now += 1000;
  await change("github.markRepository", { fullName: "ACME/web", mark: "default" });
  await change("github.markRepository", { fullName: "acme/demo-shop", mark: "none" });
  const marked = [...(await repositories()).values()];
  expect(marked.filter((row) => row.isDefault).map((row) => row.fullName)).toEqual(["acme/web"]);
  expect(marked.filter((row) => row.sample)).toEqual([]);

  home.clock.now += 1000;
  await change("github.removeRepository", { fullName: "acme/app" });
  expect((await repositories()).get("acme/app")).toMatchObject({
    connected: false,
    removedBy: { name: "Dana" },
  });
  home.clock.now += 1000;
  await change("github.restoreRepository", { fullName: "acme/app" });
  expect((await repositories()).get("acme/app")).toMatchObject({
    connected: true,
    via: "restored",
  });
  await expect(change("github.restoreRepository", { fullName: "acme/old" })).rejects.toThrow(
    "Only GitHub can bring this repository back.",
  );
  await expect(change("github.removeRepository", { fullName: "acme/none" })).rejects.toThrow();
});

test("Local has no connection to GitHub", async () => {
  const status = await home.backend.call("github.status", undefined, home.dana);
  expect(status).toMatchObject({ available: false, repositories: [], installations: [] });
});
