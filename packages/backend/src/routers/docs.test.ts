import { randomUUID } from "node:crypto";
import type { TextOp } from "@quillmere/doc-text/text-operations.ts";
import type { DocDetail, DocStreamFrames } from "@quillmere/schema/procedures/docs.ts";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Admission } from "../backend.ts";
import { followDoc } from "../docs/follow-doc.ts";
import { startTestBackend, type TestBackend } from "../test-backend.ts";

let home: TestBackend;
let dana: Admission;
let lee: Admission;

beforeAll(async () => {
  home = await startTestBackend();
  ({ dana, lee } = home);
});

afterAll(() => home.stop());

const call: TestBackend["backend"]["call"] = (path, input, from) =>
  home.backend.call(path, input, from);

async function newDoc(title = "Tides"): Promise<string> {
  return (await call("docs.create", { title }, dana)).entityId;
}

const detail = (entityId: string): Promise<DocDetail> => call("docs.detail", { entityId }, dana);

/** Edits without a given id are new ones. */
function edit(
  entityId: string,
  revision: number,
  op: TextOp,
  { by = dana, clientOpId = randomUUID() }: { by?: Admission; clientOpId?: string } = {},
) {
  return call("docs.edit", { entityId, revision, op, clientOpId }, by);
}

/** What a window hears that has the doc open. */
async function listen(entityId: string, since: number, by = lee) {
  const told: { event: keyof DocStreamFrames; frame: object }[] = [];
  let hasEnded = false;
  const leave = followDoc(await home.backend.contextFor(by), entityId, since, {
    tell: (event, frame) => void told.push({ event, frame }),
    end: () => {
      hasEnded = true;
    },
  });
  const heard = (event: keyof DocStreamFrames) =>
    told.flatMap((one) => (one.event === event ? one.frame : []));
  return { heard, leave, hasEnded: () => hasEnded };
}

test("edits that were made side by side both stand, and a repeated one lands once", async () => {
  const entityId = await newDoc();
  await edit(entityId, 0, ["high tide"]);
  const clientOpId = randomUUID();
  const [first, second] = await Promise.all([
    edit(entityId, 1, [9, " at noon"], { clientOpId }),
    edit(entityId, 1, ["The "], { by: lee }),
  ]);
  expect([first.revision, second.revision]).toEqual([2, 3]);
  const renamed = {
    ...dana.caller,
    principalId: randomUUID(),
    formerIds: [dana.caller.principalId],
  };
  for (const caller of [dana.caller, renamed]) {
    const again = edit(entityId, 1, [9, " at noon"], { clientOpId, by: { ...dana, caller } });
    expect(await again).toEqual({ revision: 2 });
  }
  expect(await detail(entityId)).toMatchObject({
    body: "The high tide at noon",
    revision: 3,
    version: 1,
    unsaved: true,
  });
});

test.each<[string, number, TextOp]>([
  ["made against a revision that is not there yet", 9, ["x"]],
  ["longer than the text", 1, [40, "x"]],
])("an edit %s is refused, and says to reload", async (_, revision, op) => {
  const entityId = await newDoc();
  await edit(entityId, 0, ["short"]);
  await expect(edit(entityId, revision, op)).rejects.toMatchObject({
    code: "CONFLICT",
    message: "This doc moved on while you were away. Reload it to keep editing.",
  });
  expect((await detail(entityId)).body).toBe("short");
});

test("a window hears every edit after its own revision, in order, and then the save", async () => {
  const entityId = await newDoc();
  await edit(entityId, 0, ["one"]);
  await edit(entityId, 1, [3, " two"]);
  const { heard, leave } = await listen(entityId, 1);
  await edit(entityId, 2, [7, " three"]);
  await call("docs.save", { entityId }, dana);
  await call("docs.select", { entityId, anchor: 1, head: 4, revision: 3 }, lee);
  expect(heard("op")).toMatchObject([
    { revision: 2, op: [3, " two"] },
    { revision: 3, op: [7, " three"] },
  ]);
  expect(heard("saved").at(-1)).toEqual({ version: 2, revision: 3 });
  const selection = { anchor: 1, head: 4, revision: 3 };
  const { principalId } = lee.caller;
  expect(heard("presence").at(-1)).toEqual({ people: [{ principalId, label: "Lee", selection }] });
  // Whoever comes later sees the caret where it has moved to.
  await edit(entityId, 3, ["Now: "]);
  const late = await listen(entityId, 4, dana);
  expect(late.heard("presence")).toMatchObject([
    { people: [{ selection: { anchor: 6, head: 9, revision: 4 } }, { label: "Dana" }] },
  ]);
  late.leave();
  leave();
});

test("a window that is ahead of the doc, or has it open when it is archived, starts over", async () => {
  const entityId = await newDoc();
  const ahead = await listen(entityId, 7);
  expect([ahead.heard("reload").length, ahead.hasEnded()]).toEqual([1, true]);
  const open = await listen(entityId, 0);
  await call("docs.archive", { entityId }, dana);
  expect([open.heard("reload").length, open.hasEnded()]).toEqual([1, true]);
  await expect(edit(entityId, 0, ["x"])).rejects.toMatchObject({ code: "BAD_REQUEST" });
  await call("docs.archive", { entityId, archived: false }, dana);
  expect(await edit(entityId, 0, ["x"])).toEqual({ revision: 1 });
});

test("an earlier version comes back as an edit, and what was unsaved stays a version", async () => {
  const entityId = await newDoc();
  await edit(entityId, 0, ["first"]);
  expect(await call("docs.save", { entityId }, dana)).toEqual({ version: 2 });
  expect(await call("docs.save", { entityId }, dana)).toEqual({ version: null });
  await call("docs.nameVersion", { entityId, version: 2, name: " Sent " }, dana);
  await edit(entityId, 1, [{ d: 5 }, "second"], { by: lee });
  const { heard, leave } = await listen(entityId, 2);
  await call("docs.restore", { entityId, version: 2 }, dana);
  leave();

  expect(heard("op")).toMatchObject([{ revision: 3, op: ["first", { d: 6 }] }]);
  expect(await detail(entityId)).toMatchObject({ body: "first", version: 4, unsaved: false });
  const [me, other] = [dana.caller.principalId, lee.caller.principalId];
  expect(await call("docs.versions", { entityId }, dana)).toMatchObject([
    { version: 4, restoredFrom: 2, savedBy: me, contributors: [me], name: null },
    { version: 3, restoredFrom: null, savedBy: me, contributors: [other] },
    { version: 2, name: "Sent", contributors: [me] },
    { version: 1 },
  ]);
  expect(await call("docs.version", { entityId, version: 3 }, dana)).toEqual({ body: "second" });
});

test("docs nest one level deep, and move up when the doc above them goes", async () => {
  const [top, page, other] = [await newDoc("Top"), await newDoc("Page"), await newDoc("Other")];
  const put = (entityId: string, parentEntityId: string) =>
    call("docs.update", { entityId, parentEntityId }, dana);
  expect(await put(page, top)).toMatchObject({ parentEntityId: top });
  for (const [child, parent] of [
    [other, page],
    [top, other],
    [top, top],
  ] as const) {
    await expect(put(child, parent)).rejects.toMatchObject({ code: "BAD_REQUEST" });
  }
  await call("docs.remove", { entityId: top }, dana);
  await expect(detail(top)).rejects.toMatchObject({ code: "NOT_FOUND" });
  expect((await detail(page)).doc.parentEntityId).toBeNull();
});
