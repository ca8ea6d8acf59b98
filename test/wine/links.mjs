// Links and junctions, which Wine lacks: it shows a link of Linux as a plain folder. Node's calls make and see them here,
// as on Windows, by calls of Linux (`links.c`). npm needs them for the packages of the project.
import fs from "node:fs";
import module, { registerHooks } from "node:module";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const lab = path.resolve(import.meta.dirname, "../../..");
const addon = { exports: {} };
process.dlopen(addon, path.join(lab, "links.node"));
const call = addon.exports;
/** Their numbers on x86-64. */
const [OPEN, CLOSE, LSTAT, RENAME, UNLINK, SYMLINK, READLINK, GETDENTS] = [
  2, 3, 6, 82, 87, 88, 89, 217,
];
/** What getdents says of a link. */
const LINK = 10;
const CODES = { 2: "ENOENT", 13: "EACCES", 17: "EEXIST", 20: "ENOTDIR", 39: "ENOTEMPTY" };
/** Where drive C lies in Linux. */
export const driveC = `${lab.slice(2).replaceAll("\\", "/")}/wine/drive_c`;

/** A path of Linux, as its calls take it. */
function unix(file) {
  const full = path.resolve(file instanceof URL ? fileURLToPath(file) : String(file));
  const rest = full.replace(/^\\\\\?\\/, "").replaceAll("\\", "/");
  return Buffer.from(`${/^c:/i.test(rest) ? driveC : ""}${rest.slice(2)}`.replace(/\/*$/, "\0"));
}

function targetOf(file) {
  const text = Buffer.alloc(4096);
  const size = call(READLINK, unix(file), text, text.length);
  if (size < 0) return undefined;
  const target = String(text.subarray(0, size));
  const windows = target.startsWith(`${driveC}/`)
    ? `C:${target.slice(driveC.length)}`
    : target.replace(/^\//, "Z:/");
  return windows.replaceAll("/", "\\");
}

function change(name, number, file, other) {
  const status = call(number, unix(file), other === undefined ? 0 : unix(other));
  if (status >= 0) return;
  const code = CODES[-status] ?? "EPERM";
  throw Object.assign(new Error(`${code}: ${name} '${file}'`), {
    code,
    errno: status,
    syscall: name,
    path: file,
  });
}

/** Wine lists none that leads nowhere. */
function linksIn(folder) {
  const entries = Buffer.alloc(65536);
  const opened = call(OPEN, unix(folder), 0);
  const found = [];
  const read = () => call(GETDENTS, opened, entries, entries.length);
  for (let size = read(); size > 0; size = read())
    for (let at = 0; at < size; at += entries.readUInt16LE(at + 16))
      if (entries[at + 18] === LINK)
        found.push(String(entries.subarray(at + 19, entries.indexOf(0, at + 19))));
  call(CLOSE, opened);
  return found;
}

/** Node would follow them when it deletes a folder. */
function removeLinks(folder) {
  for (const name of linksIn(folder)) change("unlink", UNLINK, path.join(folder, name));
  for (const entry of fs.readdirSync(folder, { withFileTypes: true }))
    if (entry.isDirectory()) removeLinks(path.join(folder, entry.name));
}

const { lstatSync, realpathSync } = fs;
const unlink = (file) => change("unlink", UNLINK, file);
/** Each for a path that is a link. */
const ON_LINKS = {
  lstat(file, options) {
    const facts = lstatSync(path.dirname(path.resolve(String(file))), options);
    const own = Buffer.alloc(144);
    call(LSTAT, unix(file), own);
    const number = typeof facts.mode === "bigint" ? BigInt : Number;
    return Object.assign(facts, { mode: number(0o120666), ino: number(own.readBigUInt64LE(8)) });
  },
  readlink: targetOf,
  rename: (file, to) => change("rename", RENAME, file, to),
  rmdir: unlink,
  rm: unlink,
  unlink,
};

function answer(name, original, args) {
  const [file, to, kind] = args;
  if (name === "symlink" && kind === "junction")
    return () => change(name, SYMLINK, path.resolve(path.dirname(path.resolve(to)), file), to);
  if (name === "realpath") return () => realpathSync.native(...args);
  if (name in ON_LINKS && targetOf(file) !== undefined) return () => ON_LINKS[name](...args);
  if (name === "rm" && to?.recursive && fs.statSync(file, { throwIfNoEntry: false })?.isDirectory())
    removeLinks(file);
  return original;
}

for (const name of [...Object.keys(ON_LINKS), "symlink", "realpath"]) {
  const { [name]: later, [`${name}Sync`]: now } = fs;
  const promised = fs.promises[name];
  fs[`${name}Sync`] = Object.assign((...args) => answer(name, () => now(...args), args)(), now);
  fs.promises[name] = async (...args) => answer(name, () => promised(...args), args)();
  fs[name] = Object.assign((...args) => {
    const tell = args.pop();
    fs.promises[name](...args).then((result) => tell(null, result), tell);
  }, later);
}
module.syncBuiltinESMExports();

// Node finds the project's own packages through links, and takes no types away below node_modules.
registerHooks({
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    if (!/^file:.*\/node_modules\//.test(found.url)) return found;
    const url = new URL(found.url);
    const real = pathToFileURL(realpathSync.native(fileURLToPath(url)));
    return { ...found, url: `${real}${url.search}` };
  },
});
