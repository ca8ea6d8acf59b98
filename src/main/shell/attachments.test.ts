import { mkdirSync, mkdtempSync, readdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { localAttachmentsDir } from "@quillmere/computer/files/attached-files.ts";
import { expect, test } from "vitest";
import { readLocalImage, storeLocalAttachment } from "./attachments.ts";

const bytes = new Uint8Array([137, 80, 78, 71]);

function newHome(): string {
  return localAttachmentsDir({ HOME: mkdtempSync(join(tmpdir(), "qm-files-")) });
}

test("the same file has one place, and only this person can read it", () => {
  const root = newHome();
  const { location } = storeLocalAttachment({ name: "shot.png", bytes }, root);
  expect(storeLocalAttachment({ name: "shot.png", bytes }, root)).toEqual({ location });
  storeLocalAttachment({ name: "a/b.png", bytes }, root);
  expect(readdirSync(join(location, "..")).sort()).toEqual(["a_b.png", "shot.png"]);
  if (process.platform === "win32") return; // where files have no modes
  const modes = [root, join(location, ".."), location].map((path) => statSync(path).mode & 0o777);
  expect(modes).toEqual([0o700, 0o700, 0o600]);
});

test("a name that points out of the folder stays inside", () => {
  const root = newHome();
  const { location } = storeLocalAttachment({ name: "..", mediaType: "text/plain", bytes }, root);
  expect(location).toMatch(/[\\/][0-9a-f]{64}[\\/]file$/);
});

test.each([
  { file: undefined, sentence: "That file has no name." },
  { file: "shot.png", sentence: "That file has no name." },
  { file: { name: "", bytes }, sentence: "That file has no name." },
  {
    file: { name: "a.png", bytes: [1] },
    sentence: "That file could not be read. Attach it again.",
  },
  { file: { name: "a.md", bytes: new Uint8Array() }, sentence: "a.md is empty." },
  {
    file: { name: "a.zip", mediaType: 7, bytes },
    sentence: "a.zip is not an image, a PDF or a text file, so the agent cannot read it.",
  },
])("a file is refused: $sentence", ({ file, sentence }) => {
  expect(() => storeLocalAttachment(file, newHome())).toThrow(sentence);
});

test("a page reads back stored pictures and nothing else", async () => {
  const root = newHome();
  const home = join(root, "../..");
  expect(await readLocalImage(join(root, "x", "a.png"), root)).toBeNull();
  const { location } = storeLocalAttachment({ name: "SHOT.PNG", bytes }, root);
  expect(await readLocalImage(location, root)).toBe("data:image/png;base64,iVBORw==");

  const pdf = storeLocalAttachment({ name: "a.pdf", bytes }, root).location;
  const outside = join(home, "private.png");
  const direct = join(root, "direct.png");
  const link = join(location, "..", "link.png");
  const neighbour = join(`${root}-old`, "x.png");
  mkdirSync(`${root}-old`);
  for (const path of [outside, direct, neighbour]) writeFileSync(path, bytes);
  // On Windows only some accounts may make one.
  if (process.platform !== "win32") symlinkSync(outside, link);
  for (const path of [pdf, outside, direct, link, neighbour, 7]) {
    expect(await readLocalImage(path, root)).toBeNull();
  }
});
