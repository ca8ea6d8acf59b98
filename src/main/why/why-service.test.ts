/*
 * Tests WhyService in two ways. The first test runs the real command-line tool in two homes that
 * stand for two people's computers, and follows a commit to its session on both. The others use a
 * made tool whose answers each test sets and whose runs are recorded, so they can check the folder
 * and arguments of a call, or that no call was made. Those tests share one home, one service and
 * one map of published sessions.
 */
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { MadeTool, refuses, says } from "../cli/test-tool.ts";
import { TeammatesService } from "../teammates/teammates-service.ts";
import { TeamKeysService } from "../teams/team-keys-service.ts";
import { WhyService } from "./why-service.ts";

// The real tool starts some twenty times here.
const PATIENCE = { timeout: 100_000, interval: 200 };
const ana = new TestHome();
const ben = new TestHome();
afterAll(() => {
  ana.remove();
  ben.remove();
});

/** The services on a person's computer, with the real tool. */
function servicesOf(home: TestHome) {
  const options = { cli: () => home.tool, env: home.env };
  const teammates = new TeammatesService(options);
  // Both services must share one TeammatesService: it is what WhyService gets as `published`, the
  // place for sessions that belong to others.
  const why = new WhyService({ ...options, published: teammates });
  return { teammates, why, keys: new TeamKeysService(options) };
}

test("a commit leads to the session behind it, on the person's computer and on a teammate's", async () => {
  const host = ana.folder("host");
  // A bare repository serves as the remote: Ana pushes to it and Ben pulls from it, so both have
  // the same commit.
  ana.git(host, "init", "--quiet", "--bare", "--initial-branch=main");
  const harbor = ana.repository("harbor", host);
  ana.run(["enable", "--local", "--share", "yes"], harbor);
  const { sessionId, sha } = ana.session(harbor, "Show the tides");
  ana.git(harbor, "push", "--quiet", "origin", "main");

  const own = servicesOf(ana);
  // A failed expectation throws, which makes `waitFor` try again until the session is found or the
  // time is up.
  const found = await vi.waitFor(async () => {
    const answer = await own.why.resolve(sha, ana.path);
    expect(answer.sessions).toMatchObject([{ sessionId, state: "yours" }]);
    return answer;
  }, PATIENCE);
  expect(found.root).toBe(harbor);
  // The spaces around the commit are deliberate: pasted text with blanks at its ends must still be
  // found.
  const opened = await own.why.open(` ${sha} `, 1, harbor);
  expect(opened.messages).toMatchObject([{ text: "Show the tides" }, {}, {}]);
  expect(await own.why.fork(sha, 1, harbor, null)).toEqual({
    from: sessionId,
    intoSessionId: expect.any(String),
    messageCount: 3,
  });
  // The commit has one session, so 7 is a well-formed number that points at nothing in the list.
  await expect(own.why.open(sha, 7, harbor)).rejects.toThrow(/^Pick a session from the list\.$/);

  // A daemon shares what is quiet when it starts.
  ana.run(["local", "stop"]);
  ana.run(["local", "start"]);
  // Repeated until the command succeeds, since the key need not be there right after the restart.
  const key = await vi.waitFor(() => ana.run(["memory", "key", "show"], harbor), PATIENCE);
  const copy = ben.repository("copy", host);
  ben.git(copy, "pull", "--quiet", "origin", "main");
  ben.run(["enable", "--local"], copy);
  const theirs = servicesOf(ben);
  expect(await theirs.keys.add(key, copy)).toMatchObject({ ok: true });
  const [shared] = await vi.waitFor(async () => {
    const { sessions } = await theirs.teammates.sessions();
    expect(sessions).toEqual([expect.objectContaining({ sessionId, title: "Show the tides" })]);
    return sessions;
  }, PATIENCE);
  // The owner comes from the listing, and the same value must appear again when a lookup leads to
  // this session.
  const owner = shared?.owner ?? "";
  const read = await theirs.teammates.open(sessionId, owner);
  expect(read.tail.messages).toHaveLength(3);
  expect(read.summary).not.toHaveProperty("root");
  expect(await theirs.teammates.memories("tides")).toEqual([]);

  // Ben asks by file and line this time, and gets the same session, marked as a teammate's.
  const behind = await theirs.why.resolve("notes.txt:1", copy);
  expect(behind.sessions).toMatchObject([{ sessionId, state: "teammate", owner }]);
  expect(await theirs.why.forkSession(sessionId, null, owner, null)).toMatchObject({
    from: sessionId,
    messageCount: 3,
  });
});

const home = new TestHome();
const harbor = home.repository("harbor");
home.folder("harbor/docs");
// Begins with the same letters as `harbor` but is a different folder, and it is not put on the
// list.
home.folder("harbors");
home.list(harbor);
const tool = new MadeTool(home.env);
/**
 * Keys are owner and session id joined by a slash. One session is known from the start; a lookup
 * can add more through `register`.
 */
const known = new Map([["ben/s1", harbor]]);
const why = new WhyService({
  cli: () => tool.command,
  env: home.env,
  published: {
    register: (owner, sessionId, root) => known.set(`${owner}/${sessionId}`, root),
    async placeOf(owner, sessionId) {
      const root = known.get(`${owner}/${sessionId}`);
      return root === undefined ? undefined : { owner, sessionId, root };
    },
  },
});
// Clears the runs that an earlier test left behind, so each test sees only its own.
beforeEach(() => void tool.takeRuns());
afterAll(() => {
  tool.remove();
  home.remove();
});

/**
 * The smallest answer that the tests build on; each adds its sessions or replaces a field.
 */
const answered = { v: 1, commits: [], notes: {}, root: "/r" };

test.each([
  { suggested: "harbor/docs", runsIn: "harbor/docs" },
  { suggested: "harbors", runsIn: "" },
  // A worktree that its agent has removed.
  { suggested: "harbor/trees/one", runsIn: "harbor" },
  { suggested: "harbor/../notes", runsIn: "" },
  { suggested: "harbor\0", runsIn: "" },
])("a suggested $suggested counts only where saving is on", async ({ suggested, runsIn }) => {
  tool.answer({ why: says({ ...answered, sessions: [] }) });
  await why.resolve("#12", join(home.path, suggested));
  // The first item of a run is the folder it started in. An empty `runsIn` means the home itself,
  // the fallback when the suggestion lies in no listed repository. The removed worktree falls back
  // to `harbor`, which still exists.
  expect(tool.takeRuns()).toEqual([[join(home.path, runsIn), "why", "#12", "--json"]]);
});

test("only what names something reaches the tool", async () => {
  // These are functions, so each call is made only when its turn comes. "s9" is well formed, but
  // the map has no such session for ben, so it is refused without a run as well.
  const refusals = [
    [() => why.resolve(" -x", null), "Name a commit, a file line (path:line) or a pull request."],
    [() => why.open("#12", 1_001, null), "Pick a session from the list."],
    [() => why.fork("#12", 1, null, "vim"), "Pick Claude Code, Codex, Gemini CLI or OpenCode"],
    [() => why.forkSession("a b", null, null, null), "Name the session to fork."],
    [() => why.forkSession("s1", "latest", null, null), "Pick a message to fork from."],
    [() => why.forkSession("s1", null, "../x", null), "Name who published the session."],
    [() => why.forkSession("s9", null, "ben", null), "That session is not published"],
  ] as const;
  // The refusal must come as a rejected promise; an error thrown by the call itself would end the
  // loop before `rejects` could check it.
  for (const [refused, message] of refusals) await expect(refused()).rejects.toThrow(message);
  expect(tool.takeRuns()).toEqual([]);
});

test("a teammate's session that a commit led to is forked where it lies", async () => {
  const sessions = [
    { sessionId: "s2", state: "teammate", owner: "ben" },
    { sessionId: "s3", state: "unpublished" },
  ];
  tool.answer({
    why: says({ ...answered, root: harbor, sessions }),
    fork: says({ v: 1, forked: { intoSessionId: "new" } }),
  });
  // This lookup has to come first: it registers ben's "s2" with the root from the answer, and the
  // fork below relies on that place. "s3" has no owner and is not registered.
  await why.resolve("#12", null);
  expect([...known.keys()]).toEqual(["ben/s1", "ben/s2"]);
  const event = "01MB5G1KY1000VF9MQWDPCB17Y";
  // The tool's answer names only the new session, so the source comes out as an empty string and
  // the count as 0.
  expect(await why.forkSession("s2", event, "ben", "codex")).toEqual({
    from: "",
    intoSessionId: "new",
    messageCount: 0,
  });
  // The fork runs in `harbor`, the root noted by the lookup, although the call itself names no
  // folder.
  expect(tool.takeRuns().at(-1)?.join(" ")).toBe(
    `${harbor} fork s2 --at ${event} --owner ben --into codex --json`,
  );
});

// Three kinds of failure: an error text of which only the last sentence is shown, without
// "TypeError:"; a silent exit, told by the command and its exit code; and a successful run whose
// `notes` is null, which does not fit the expected form.
test.each([
  {
    does: refuses("Looking\nTypeError: No such commit.\n"),
    message: /^No such commit\.$/,
  },
  { does: "process.exit(3)", message: /^quillmere why #12 --json failed \(exit 3\)$/ },
  {
    does: says({ ...answered, sessions: [], notes: null }),
    message: /in a form this app does not know/,
  },
])("a failed lookup says why: $does", async ({ does, message }) => {
  tool.answer({ why: does });
  await expect(why.resolve("#12", null)).rejects.toThrow(message);
});
