import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startScript } from "@quillmere/hosted/processes.ts";
import { expect, test } from "vitest";
import { addRepo, removeRepo, savedPreference, withoutTabs, withTabs } from "./config-changes.ts";
import { ConfigFile } from "./config-file.ts";

function fileWith(text: string | undefined): {
  path: string;
  warnings: string[];
  file: ConfigFile;
} {
  const path = join(mkdtempSync(join(tmpdir(), "qm-config-")), "config.json");
  if (text !== undefined) writeFileSync(path, text);
  const warnings: string[] = [];
  const file = new ConfigFile(path, { warn: (line) => warnings.push(line), now: () => 7 });
  return { path, warnings, file };
}

test.each([
  { why: "no file", text: undefined },
  { why: "no JSON", text: "{" },
  { why: "another version", text: '{"v":2,"repos":["/a"],"backend":"local"}' },
  { why: "no list of repositories", text: '{"v":1,"repos":{},"backend":"local"}' },
])("$why reads as the default", ({ text }) => {
  expect(fileWith(text).file.current).toEqual({ v: 1, repos: [] });
});

const bounds = { x: 0.4, y: 0, width: 760, height: 480 };

test.each([
  { field: { repos: [1, "/a", "/b"] }, read: { repos: ["/a", "/b"] } },
  { field: { backend: "cloud", backendChosen: 1, cliSetUp: "yes" }, read: {} },
  { field: { localWorkspace: "personal" }, read: {} },
  { field: { hostedWorkspace: { orgId: "org_1", userId: "" } }, read: {} },
  { field: { hostedWorkspace: { orgId: "org_1", userId: "u".repeat(257) } }, read: {} },
  {
    field: { hostedWorkspace: { orgId: "org_1", userId: "u", more: 1 } },
    read: { hostedWorkspace: { orgId: "org_1", userId: "u" } },
  },
  { field: { sidebarWidths: { a: 1000, b: "wide" } }, read: { sidebarWidths: { a: 360 } } },
  { field: { sidebarWidths: { b: "wide" }, tabs: { a: [] } }, read: {} },
  { field: { tabs: { a: { open: [] }, b: 1 } }, read: { tabs: { a: { open: [] } } } },
  { field: { window: { ...bounds, width: 700 } }, read: {} },
  { field: { window: { ...bounds, maximized: false } }, read: { window: { ...bounds, x: 0 } } },
])("of a file with $field the rest stays", ({ field, read }) => {
  const { file } = fileWith(
    JSON.stringify({ v: 1, repos: [], webUrl: "https://a.example", ...field }),
  );
  expect(file.current).toEqual({ v: 1, repos: [], webUrl: "https://a.example", ...read });
});

test("a web address without a scheme is left out, and said so", () => {
  const { path, file, warnings } = fileWith('{"v":1,"repos":["/a"],"webUrl":"localhost:3000"}');
  expect(file.current).toEqual({ v: 1, repos: ["/a"] });
  expect(warnings).toEqual([
    `quillmere-desktop: ignoring invalid webUrl in ${path} ("localhost:3000"); expected an absolute http(s) URL`,
  ]);
});

test("a file of another version is still there after the first change", () => {
  const { path, file } = fileWith('{"v":2}');
  file.write({ v: 1, repos: ["/a"] });
  file.write({ v: 1, repos: ["/b"] });
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ v: 1, repos: ["/b"] });
  expect(readFileSync(`${path}.unreadable-7`, "utf8")).toBe('{"v":2}');
  expect(readdirSync(join(path, ".."))).toHaveLength(2);
});

test("an app that is killed amid quick changes leaves whole settings and, once started again, nothing else", async () => {
  const { path } = fileWith(undefined);
  const folder = new URL(".", import.meta.url);
  const { child } = startScript(
    `import { ConfigFile } from "${folder}config-file.ts";
    import { withTabs } from "${folder}config-changes.ts";
    const file = new ConfigFile(${JSON.stringify(path)}, { warn() {} });
    for (let n = 0; ; n += 1) {
      file.write(withTabs(file.current, "local", { n, text: "a".repeat(200_000) }));
      if (n === 20) console.log("busy");
    }`,
    {},
  );
  await once(child.stdout ?? child, "data");
  child.kill("SIGKILL");
  await once(child, "close");
  writeFileSync(`${path}.${child.pid}.tmp`, '{"v":1,'); // the kill seldom falls amid a write
  expect(new ConfigFile(path, { warn() {} }).current.tabs?.local?.n).toBeGreaterThanOrEqual(20);
  expect(readdirSync(join(path, ".."))).toEqual(["config.json"]);
});

test("changes answer a new record, or the same one when nothing changes", () => {
  const config = { v: 1, repos: ["/a"], tabs: { local: {} } } as const;
  const saved = { ...config, repos: ["/a"] };
  expect(addRepo(saved, "/a/")).toBe(saved);
  expect(addRepo(saved, "/b//").repos).toEqual(["/a", "/b"]);
  expect(removeRepo({ ...saved, repos: ["/", "/a"] }, "/").repos).toEqual(["/a"]);
  expect(withTabs(saved, "local", [])).toBe(saved);
  expect(withoutTabs(saved, "hosted:none")).toBe(saved);
  expect(withoutTabs(saved, "local").tabs).toEqual({});
});

test.each([
  { config: { backend: "hosted" }, preference: undefined },
  { config: { backend: "hosted", backendChosen: true }, preference: "hosted" },
  { config: { backend: "local" }, preference: "local" },
] as const)("$config counts as $preference", ({ config, preference }) => {
  expect(savedPreference({ v: 1, repos: [], ...config })).toBe(preference);
});
