import { expect, test } from "vitest";
import { desktopLinkFor, openHref } from "./open-entries.ts";

const webUrl = "https://app.quillmere.example";

test.each([
  ["/sessions/s1", "quillmere://session/s1"],
  ["/billing", undefined],
  ["/make-team", undefined],
])("on Local the link of %s is %s, on the hosted service its address", (href, link) => {
  expect(desktopLinkFor(href, { backend: "local", webUrl })).toBe(link);
  expect(desktopLinkFor(href, { backend: "hosted", webUrl })).toBe(`${webUrl}${href}`);
});

test.each([
  ["/issues/FER-128", "window issue"],
  ["quillmere://session/s1", "window session"],
  ["/billing?plan=team", "browser /billing?plan=team"],
  ["mailto:ada@example.com", "system mailto:ada@example.com"],
  ["quillmere://nowhere", "system quillmere://nowhere"],
])("%s opens in the %s", (href, where) => {
  const opened: string[] = [];
  const note =
    (place: string) =>
    async (what = "") =>
      void opened.push(`${place} ${what}`);
  const shell = { openInBrowser: note("browser") };
  openHref(href, {
    navigate: ({ kind }) => opened.push(`window ${kind}`),
    bridge: { shell, openExternal: note("system") },
  });
  expect(opened).toEqual([where]);
});
