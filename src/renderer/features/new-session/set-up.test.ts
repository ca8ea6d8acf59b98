import type { RepositoryChoice } from "@quillmere/schema/bridge/repositories.ts";
import { expect, test, vi } from "vitest";
import type { Bridge } from "../../../shared/bridge.ts";
import { TestBridge } from "../../test-bridge.ts";
import { repositoryAdder } from "./set-up.ts";

const harbor: RepositoryChoice = {
  path: "/code/harbor",
  name: "harbor",
  remote: true,
  error: null,
};
const photos: RepositoryChoice = {
  path: "/code/photos",
  name: "photos",
  remote: false,
  error: "Not a git repository.",
};

test.each([
  { picked: [], saved: [], result: undefined },
  { picked: [photos, harbor], saved: [harbor.path], result: { ok: true } },
  { picked: [photos], saved: [], result: { ok: false, message: "photos: Not a git repository." } },
])("of $picked.length picked folders, $saved are saved", async ({ picked, saved, result }) => {
  const enableRepositories = vi.fn<Bridge["local"]["enableRepositories"]>(async () => ({
    ok: true,
    enabled: [],
  }));
  const local = { pickRepositories: async () => picked, enableRepositories };
  const { bridge } = new TestBridge({ members: { local } });
  expect(await repositoryAdder(bridge)).toEqual(result);
  const paths = enableRepositories.mock.calls.flatMap(([plan]) =>
    plan.repositories.map(({ path }) => path),
  );
  expect(paths).toEqual(saved);
});
