import { expect, test } from "vitest";
import { loadPicture } from "./workspace-picture.ts";

const address = "https://img.acme.example/a";
const png = { "content-type": "image/png; charset=x" };

function answer(bytes: number, headers: Record<string, string> = png, status = 200) {
  return async () => new Response(new Uint8Array(bytes), { headers, status });
}

test.each([
  {
    why: "a small picture",
    load: loadPicture(address, answer(2)),
    shows: "data:image/png;base64,AAA=",
  },
  { why: "a page", load: loadPicture(address, answer(2, { "content-type": "text/html" })) },
  { why: "an SVG", load: loadPicture(address, answer(2, { "content-type": "image/svg+xml" })) },
  { why: "a large picture", load: loadPicture(address, answer(256 * 1024 + 1)) },
  { why: "a refusal", load: loadPicture(address, answer(2, png, 404)) },
  { why: "plain http", load: loadPicture("http://img.acme.example/a", answer(2)) },
  {
    why: "no network",
    load: loadPicture(address, async () => Promise.reject(new Error("offline"))),
  },
])("the address of a workspace's picture gives $why", async ({ load, shows = null }) => {
  expect(await load).toBe(shows);
});
