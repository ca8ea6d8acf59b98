import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { licencesOf } from "./licences.ts";

test("whatever our packages need tells its licence, in each version and at any depth", () => {
  const root = mkdtempSync(path.join(tmpdir(), "licences-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const install = (folder: string, name: string, needs: string[] = [], version = "1.0.0") => {
    const place = path.join(root, folder);
    mkdirSync(place, { recursive: true });
    const dependencies = Object.fromEntries(needs.map((needed) => [needed, "*"]));
    writeFileSync(
      path.join(place, "package.json"),
      JSON.stringify({ name, version, dependencies }),
    );
    writeFileSync(path.join(place, "LICENCE.md"), `Words of ${name} ${version}`);
  };
  install("packages/harbor", "@quillmere/harbor", ["tide"]);
  install("node_modules/tide", "tide", ["moon", "sun"]);
  install("node_modules/tide/node_modules/moon", "moon", ["tide"], "2.0.0");
  install("node_modules/sun", "sun", ["moon"]);
  install("node_modules/moon", "moon");
  install("node_modules/other", "other");
  const licences = licencesOf(path.join(root, "packages/harbor"));
  expect(licences.match(/(?<=Words of ).*/g)).toEqual([
    "moon 1.0.0",
    "moon 2.0.0",
    "sun 1.0.0",
    "tide 1.0.0",
  ]);
});
