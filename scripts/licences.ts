import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";

const TEXT = /^(?:licen[cs]e|copying|notice)(?:[.-].*)?$/i;
const OURS = "@quillmere/";
const LINE = "-".repeat(80);

interface Package {
  name: string;
  version: string;
  license?: string;
  dependencies?: Record<string, string>;
}

/** The licences of all that others made and that these packages bring along, with their texts. */
export function licencesOf(...folders: string[]): string {
  const texts = new Map<string, string>();
  for (const folder of folders) collect(folder, texts);
  return [...texts]
    .sort(([one], [other]) => one.localeCompare(other, "en"))
    .map(([title, text]) => `${LINE}\n${title}\n${LINE}\n\n${text}\n`)
    .join("\n");
}

function collect(folder: string, texts: Map<string, string>, seen = new Set<string>()): void {
  if (seen.has(folder)) return;
  seen.add(folder);
  const known: Package = JSON.parse(readFileSync(path.join(folder, "package.json"), "utf8"));
  const { name, version, license, dependencies = {} } = known;
  const isOurs = name.startsWith(OURS) || license === "UNLICENSED";
  if (!isOurs) texts.set(`${name} ${version}${license ? `, ${license}` : ""}`, textsIn(folder));
  for (const needed of Object.keys(dependencies)) collect(folderOf(needed, folder), texts, seen);
}

/** As Node looks for it: beside whoever needs it, then further up. */
function folderOf(name: string, from: string): string {
  const folder = path.join(from, "node_modules", name);
  if (existsSync(folder)) return folder;
  const above = path.dirname(from);
  if (above === from) throw new Error(`${name} is not installed.`);
  return folderOf(name, above);
}

function textsIn(folder: string): string {
  return readdirSync(folder)
    .filter((file) => TEXT.test(file))
    .map((file) => readFileSync(path.join(folder, file), "utf8").trim())
    .join("\n\n");
}
