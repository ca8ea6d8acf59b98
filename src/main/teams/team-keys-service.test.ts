/*
 * Tests the team keys service in two ways: the first test runs the tool of a test home through a
 * whole exchange of a key, the others script a made tool's answers and look at the runs it
 * recorded. The made tool, its home and its two repositories are shared by the tests, so the list
 * and the recorded runs are reset before each one.
 */
import { afterAll, beforeEach, expect, test } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { MadeTool, refuses, says } from "../cli/test-tool.ts";
import { TeamKeysService } from "./team-keys-service.ts";

const home = new TestHome();
/**
 * Harbor is given a remote and tides none, which is what the `remote` values in the first test
 * rest on.
 */
const harbor = home.repository("harbor", "https://github.com/sam/harbor.git");
const tides = home.repository("tides");
const tool = new MadeTool(home.env);
const keys = new TeamKeysService({ cli: () => tool.command, env: home.env });

beforeEach(() => {
  home.list(harbor, tides);
  // Taking the runs also empties the record, so a test sees only its own.
  tool.takeRuns();
});
afterAll(() => {
  tool.remove();
  home.remove();
});

test("a key is made, used in a repository and handed to a teammate", async () => {
  const here = new TeamKeysService({ cli: () => home.tool, env: home.env });
  // The spaces must go before the name is checked, as the pattern allows none.
  const made = await here.create(" crew ");
  expect(made).toMatchObject({ ok: true, id: "crew" });
  const key = made.ok ? made.key : "";
  expect(await here.use(harbor, "crew")).toMatchObject({ ok: true, written: true });
  expect(await here.keys()).toMatchObject({
    keys: ["crew"],
    repositories: [
      { path: harbor, key: "crew", held: true, remote: true, keyStatus: "held", error: null },
      { path: tides, key: null, remote: false, sharingOff: null, keyStatus: "none" },
    ],
  });

  // A second home plays the teammate's computer. It lists no repository, so `keys` takes its other
  // path, with a single run for the key names alone.
  const other = new TestHome();
  const there = new TeamKeysService({ cli: () => other.tool, env: other.env });
  expect(await there.keys()).toEqual({ keys: [], repositories: [] });
  expect(await there.add(`  ${key}\n`, null)).toMatchObject({ ok: true, id: "crew", shared: [] });
  expect(await there.keys()).toEqual({ keys: ["crew"], repositories: [] });
  other.remove();
});

test("a repository that cannot be read says why; sharing is asked where there is a remote", async () => {
  // The count of -1 is there to be turned into null, as is the 7 among the keys below to be left
  // out.
  const automatic = { status: "waiting", keyId: "k1", madeBy: "Ben", online: -1, offline: 2 };
  // One script answers for both repositories and tells them apart by the folder it runs in.
  tool.answer({
    "memory key list": `if (process.cwd().endsWith("harbor")) { ${refuses("Git is missing.")} } else { ${says(
      {
        v: 1,
        keys: ["crew", 7],
        repo: { key: "crew", held: false, remote: true, ...automatic },
      },
    )} }`,
    "team sharing status": says({ v: 1, on: false, line: "Sharing is off here." }),
  });
  const unread = { key: null, held: false, remote: false, sharingOff: null };
  expect(await keys.keys()).toEqual({
    keys: ["crew"],
    repositories: [
      { path: harbor, name: "harbor", ...unread, error: "Git is missing." },
      {
        path: tides,
        name: "tides",
        key: "crew",
        held: false,
        remote: true,
        error: null,
        sharingOff: "Sharing is off here.",
        keyStatus: "waiting",
        keyId: "k1",
        keyMadeBy: "Ben",
        devicesOnline: null,
        devicesOffline: 2,
      },
    ],
  });
  // Harbor is asked once, since a failed list ends its turn. Tides is asked twice, for its list
  // and then for sharing, because its answer reports a remote.
  expect(tool.takeRuns().map(([cwd]) => cwd)).toEqual([harbor, tides, tides]);

  tool.answer({
    "memory key list": says({ v: 1, keys: [], repo: { remote: true, status: "lost" } }),
  });
  const [first] = (await keys.keys()).repositories;
  // Spreading `first` into the expectation leaves only `sharingOff` and `remote` really compared.
  expect(first).toEqual({ ...first, sharingOff: null, remote: true });
  expect(first).not.toHaveProperty("keyStatus");
});

test("what is no key, no name or no listed repository runs nothing", async () => {
  tool.takeRuns();
  // Each input sits just past a rule: 65 characters where 64 fit, a trailing space that `use` does
  // not trim, a path with one slash too many, and 1,001 characters where 1,000 fit.
  const refusals = [
    [keys.create("x".repeat(65)), /^A key name is /],
    [keys.use(harbor, "crew "), /^A key name is /],
    [keys.use(`${harbor}/`, "crew"), /not on this computer's list/],
    [keys.add(" \n", null), /^Paste the team key .* It starts with quillmere:team-key:1\.$/],
    [keys.add("x".repeat(1_001), null), /^That is not an? Quillmere team key/],
    [keys.add("quillmere:team-key:1:crew", home.path), /not on this computer's list/],
  ] as const;
  for (const [refusal, message] of refusals) {
    expect(await refusal).toMatchObject({ ok: false, message: expect.stringMatching(message) });
  }
  expect(tool.takeRuns()).toEqual([]);
});

test("a key travels on standard input, never among the arguments", async () => {
  // The tool sends back what it read from standard input as the id, so the id "secret" below
  // proves both the way it travelled and the trimming.
  tool.answer({
    "memory key add -": `const id = fs.readFileSync(0, "utf8").trim(); console.log(JSON.stringify({ v: 1, id }));`,
  });
  expect(await keys.add("  secret  ", tides)).toEqual({
    ok: true,
    id: "secret",
    notice: null,
    shared: [],
  });
  expect(tool.takeRuns()).toEqual([[tides, "memory", "key", "add", "-", "--json"]]);
});
