import { createServer } from "node:http";
import { afterEach, expect, test } from "vitest";
import { TestHome } from "../cli/test-home.ts";
import { LocalLinear } from "./local-linear.ts";

const undo: (() => unknown)[] = [];
afterEach(() => {
  for (const step of undo.splice(0).reverse()) step();
});

const NONE = {
  connected: false,
  account: null,
  needsReconnect: false,
  lastSuccessAt: null,
  lastError: null,
};

/** Linear itself, which knows one key. */
async function startLinear(key: string): Promise<string> {
  const linear = createServer((request, response) => {
    response.statusCode = request.headers.authorization === key ? 200 : 401;
    const issues = { nodes: [], pageInfo: { hasNextPage: false } };
    const viewer = { id: "u1", name: "Sam Okoro" };
    response.end(
      JSON.stringify({ data: { viewer, organization: { id: "o", name: "H" }, issues } }),
    );
  });
  await new Promise<void>((resolve) => linear.listen(0, "127.0.0.1", resolve));
  undo.push(() => linear.close());
  return `http://127.0.0.1:${Object(linear.address()).port}`;
}

test("a person's key connects Linear on this computer until they take it back", async () => {
  const home = new TestHome();
  undo.push(() => home.remove());
  home.env.QUILLMERE_LINEAR_URL = await startLinear("lin_api_good");
  home.env.QUILLMERE_DEVICE_KEYSTORE = "file";
  const linear = new LocalLinear({ env: home.env });
  expect(await linear.status()).toEqual({
    ok: false,
    message: "This laptop is not set up for Quillmere Local. Run `quillmere enable --local` first.",
  });

  home.run(["enable", "--local", "--no-folder"]);
  expect(await linear.status()).toEqual({ ok: true, view: NONE });
  expect(await linear.connect(" \n")).toMatchObject({ message: "Paste a Linear API key first." });
  expect(await linear.connect("lin_api_bad")).toEqual({
    ok: false,
    message: "Linear refused that key. Check it and paste it again.",
  });
  expect(await linear.connect(" lin_api_good ")).toMatchObject({
    ok: true,
    view: { connected: true, account: "Sam Okoro", needsReconnect: false },
  });
  expect(await linear.disconnect()).toEqual({ ok: true, view: NONE });

  home.run(["local", "stop"]);
  expect(await linear.status()).toMatchObject({
    message: expect.stringContaining("Run `quillmere local start`."),
  });
});
