/*
 * Plays an Updater against a fake client: the tests emit the client's events by hand, move a fake
 * clock, and read the statuses, log lines, failures and number of checks that follow. The Mac
 * tests also cover the wait at quitting and the repeated checks for a build that stays unprepared.
 * The table at the end calls updatePolicy directly, with a real folder on disk for each row, since
 * the package type is read from a file.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { UpdateStatus } from "@quillmere/schema/bridge/updates.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { UpdateClient, UpdateEvents } from "./update-client.ts";
import { updatePolicy } from "./update-policy.ts";
import { Updater } from "./updater.ts";

// The Updater takes `Date.now` when it is constructed, so the fake clock has to be in place by
// then. Timers and the focus rule then move together.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * A check is only counted and emits nothing, so a status changes only when a test emits an event
 * itself.
 */
class FakeClient extends EventEmitter<UpdateEvents> implements UpdateClient {
  checks = 0;
  async check(): Promise<void> {
    this.checks += 1;
  }
  installNow(): void {}
}

/**
 * Starts the updater too, so one check has already been counted when a test gets the client.
 */
function update(platform = "linux") {
  const client = new FakeClient();
  const statuses: UpdateStatus[] = [];
  const log: string[] = [];
  let failures = 0;
  const updater = new Updater({
    client,
    initial: { status: "idle" },
    platform,
    onStatus: (status) => statuses.push(status),
    onFailure: () => {
      failures += 1;
    },
    log: (line) => log.push(line),
  });
  updater.start();
  // `failures` is a function because a bare number would stay at the 0 it had on return.
  return { client, updater, statuses, log, failures: () => failures };
}

test("each event of an update becomes a status", () => {
  const { client, statuses } = update();
  client.emit("checking");
  client.emit("available", { version: "2.0.0" });
  // Covers rounding and both ends of the range: -3 is raised to 0, 41.6 rounds to 42, and 100.4
  // rounds to 100.
  for (const percent of [-3, 41.6, 100.4]) client.emit("progress", { percent });
  client.emit("downloaded", { version: "2.0.0" });
  expect(statuses).toEqual([
    { status: "checking" },
    { status: "available", version: "2.0.0" },
    { status: "downloading", percent: 0 },
    { status: "downloading", percent: 42 },
    { status: "downloading", percent: 100 },
    { status: "ready", version: "2.0.0" },
  ]);
});

test.each([
  { error: "sha512 checksum mismatch", says: /failed its checksum/ },
  { error: "Code Signature is invalid", says: /signature did not match/ },
  { error: "fetch failed: connect ECONNREFUSED 127.0.0.1:9", says: /^Could not reach the update/ },
  { error: "", says: /^Checking for updates failed/ },
])("the failure $error is told in a sentence", ({ error, says }) => {
  const { client, updater, log, failures } = update();
  client.emit("error", new Error(error));
  expect(updater.status).toEqual({ status: "error", message: expect.stringMatching(says) });
  // The log gets the error's stack, which opens with the same "Error: message" text that the
  // template makes here.
  expect(log[0]).toContain(`update error: ${new Error(error)}`);
  expect(failures()).toBe(1);
});

// The check at the start is the first. Focus after 10 minutes is too early, and after 15 it just
// reaches the limit, which makes two. The hourly timer fires at minute 60 and makes three. Focus
// at minute 80 comes 20 minutes after that, but a ready build is not a quiet status, so nothing is
// asked.
test("the app looks at its start, every hour, and on focus after a quiet spell", async () => {
  const { client, updater } = update();
  const MINUTE = 60_000;
  await vi.advanceTimersByTimeAsync(10 * MINUTE);
  updater.onFocus();
  expect(client.checks).toBe(1);
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  updater.onFocus();
  expect(client.checks).toBe(2);
  await vi.advanceTimersByTimeAsync(45 * MINUTE);
  expect(client.checks).toBe(3);
  client.emit("downloaded", { version: "2.0.0" });
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  updater.onFocus();
  expect(client.checks).toBe(3);
});

test("on a Mac a quit waits until the system has prepared the build", async () => {
  const { client, updater, log } = update("darwin");
  expect(await updater.beforeQuit(45_000)).toBe("nothing");
  client.emit("downloaded", { version: "2.0.0" });
  expect(updater.status).toEqual({ status: "preparing", version: "2.0.0" });
  // Not awaited yet: the answer depends on the fake clock, which moves only in the next line.
  const late = updater.beforeQuit(10_000);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await late).toBe("timeout");
  expect(log.at(-1)).toContain("update not staged within 10s of quitting");
  const inTime = updater.beforeQuit(10_000);
  client.emit("staged");
  expect(await inTime).toBe("staged");
  // The same version reported again after it was prepared goes straight to ready, without a second
  // preparation.
  client.emit("downloaded", { version: "2.0.0" });
  expect(updater.status).toEqual({ status: "ready", version: "2.0.0" });
  expect(await updater.beforeQuit(10_000)).toBe("staged");
});

test("a Mac that goes back to the build it has prepared asks for no other", async () => {
  const { client, updater } = update("darwin");
  client.emit("downloaded", { version: "2.0.0" });
  client.emit("staged");
  client.emit("downloaded", { version: "2.0.1" });
  client.emit("downloaded", { version: "2.0.0" });
  // Counted before the wait, because what matters is that 90 seconds, enough for a stalled build
  // to cause another check, add none.
  const { checks } = client;
  await vi.advanceTimersByTimeAsync(90_000);
  expect([client.checks, updater.status.status]).toEqual([checks, "ready"]);
});

// The start accounts for check 1. The first two stalls of 2.0.0 each ask again, giving 2 and 3;
// the third asks no more and leaves an error. Version 2.0.1 has its own count, so its first stall
// gives 4. All four stalls take six minutes, too short for the hourly check to add to the numbers.
test("a Mac's stalled build is handed over twice more, a newer one afresh", async () => {
  const { client, updater } = update("darwin");
  const stall = async (version: string) => {
    client.emit("downloaded", { version });
    await vi.advanceTimersByTimeAsync(90_000);
    return client.checks;
  };
  expect([await stall("2.0.0"), await stall("2.0.0"), await stall("2.0.0")]).toEqual([2, 3, 3]);
  expect(updater.status).toMatchObject({
    status: "error",
    message: expect.stringMatching(/prepared/),
  });
  expect(await stall("2.0.1")).toBe(4);
});

interface Policy {
  what: string;
  mayUpdate?: boolean;
  hasFeed?: boolean;
  env?: Record<string, string>;
  packageType?: string;
  platform?: "darwin" | "linux";
  reason?: string | RegExp;
}

/**
 * A row without a `reason` expects updates to be on. Only the exact value "1" turns them off, so
 * "true" leaves the AppImage updating. The rpm row without a feed shows the order of the rules:
 * the package manager's reason comes before the one for a missing feed.
 */
const POLICIES: Policy[] = [
  { what: "a working copy", mayUpdate: false, reason: "Updates are off in development builds." },
  {
    what: "a person who turned them off",
    env: { APPIMAGE: "/a", QUILLMERE_DISABLE_UPDATES: "1" },
    reason: "Updates are turned off (QUILLMERE_DISABLE_UPDATES).",
  },
  { what: "an AppImage", env: { APPIMAGE: "/a", QUILLMERE_DISABLE_UPDATES: "true" } },
  { what: "a Debian package", packageType: "deb\n" },
  { what: "another package", packageType: "rpm", reason: /your package manager/ },
  {
    what: "another package without a feed",
    packageType: "rpm",
    hasFeed: false,
    reason: "This Linux build updates through your package manager.",
  },
  { what: "a build without a feed", packageType: "deb", hasFeed: false, reason: /development/ },
  { what: "an unknown package", reason: /your package manager/ },
  { what: "a Mac", platform: "darwin" },
];

test.each(POLICIES)(
  "updates with $what: $reason",
  ({ mayUpdate = true, hasFeed = true, env = {}, packageType, platform = "linux", reason }) => {
    const resourcesFolder = mkdtempSync(join(tmpdir(), "qm-policy-"));
    // A row without a package type writes no file, so the read fails and the type counts as
    // unknown.
    if (packageType) writeFileSync(`${resourcesFolder}/package-type`, packageType);
    const policy = updatePolicy({ mayUpdate, hasFeed }, { platform, resourcesFolder }, env);
    // A pattern is an object to `typeof` and is matched loosely; a string must be equal to the
    // whole reason.
    const expected = typeof reason === "object" ? expect.stringMatching(reason) : reason;
    expect(policy).toEqual(reason ? { status: "disabled", reason: expected } : { status: "idle" });
    rmSync(resourcesFolder, { recursive: true, maxRetries: 10 });
  },
);
