import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createOutbox, defaultOutboxDir } from "@quillmere/api-client/outbox.ts";
import {
  clearCredentials,
  credentialsPath,
  writeCredentials,
} from "@quillmere/auth-client/credential.ts";
import { expect, test } from "vitest";
import { parkedWrites } from "./parked-writes.ts";

const env = { HOME: mkdtempSync(join(tmpdir(), "qm-parked-")) };

test("another account's writes can be sent as one's own or discarded", async () => {
  const credential = { v: 1, issuer: "i", clientId: "c", accessToken: "t", jwks: {} } as const;
  const cleo = {
    ...credential,
    userId: "user_cleo",
    email: "cleo@acme.example",
    lastVerifiedAt: "",
  };
  writeCredentials(cleo, credentialsPath(env));
  const outbox = createOutbox({ dir: defaultOutboxDir(env) });
  const writes = parkedWrites(env);
  outbox.enqueue("log.append", {}, { owner: "user_ana" });
  outbox.enqueue("log.append", {}, { owner: "user_ben" });
  outbox.enqueue("log.append", {}, { owner: "user_ana", ownerName: "Ana" });
  outbox.enqueue("log.append", {}, { owner: "user_cleo" });
  outbox.enqueue("log.append", {});
  const owners = (groups: { owner: string; name: string | null; count: number }[]) =>
    groups.map(({ owner, name, count }) => `${owner} ${name} ${count}`);

  expect(owners(await writes.parked())).toEqual(["user_ana Ana 2", "user_ben null 1"]);
  expect(owners(await writes.sendAsMe("user_ana"))).toEqual(["user_ben null 1"]);
  expect(await writes.discard("user_ben")).toEqual([]);
  expect(readdirSync(`${defaultOutboxDir(env)}/discarded`)).toHaveLength(1);

  clearCredentials(credentialsPath(env));
  expect(await writes.parked()).toEqual([]);
  await expect(writes.sendAsMe("user_cleo")).rejects.toThrow(
    "Sign in first, then send them as you.",
  );
  rmSync(env.HOME, { recursive: true, maxRetries: 10 });
});

test("what the service refused is sent again or dropped, with its reason told", async () => {
  const home = { HOME: mkdtempSync(join(tmpdir(), "qm-refused-")) };
  const outbox = createOutbox({ dir: defaultOutboxDir(home) });
  const writes = parkedWrites(home);
  const refuse = () => outbox.flush(async () => ({ status: "reject", reason: "no such doc" }));
  expect(await writes.refused()).toBeNull();
  outbox.enqueue("docs.edit", {});
  outbox.enqueue("docs.edit", {});
  outbox.enqueue("docs.edit", {}, { owner: "user_ana" });
  await refuse();
  expect(await writes.refused()).toEqual({ count: 2, reasons: ["No such doc."] });
  expect(await writes.retryRefused()).toBeNull();
  expect(outbox.pending()).toBe(2);
  await refuse();
  expect(await writes.discardRefused()).toBeNull();
  expect(outbox.pending()).toBe(0);
  expect(outbox.quarantined()).toHaveLength(1); // another person decides about theirs
  rmSync(home.HOME, { recursive: true, maxRetries: 10 });
});
