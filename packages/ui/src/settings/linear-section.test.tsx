// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { LinearSection } from "./linear-section.tsx";

afterEach(cleanup);

const away = {
  connected: false,
  account: null,
  needsReconnect: false,
  lastSuccessAt: null,
  lastError: null,
};

test("a pasted key connects Linear, and one that is refused stays to be mended", async () => {
  const keys: string[] = [];
  const onConnect = async (key: string) => {
    keys.push(key);
    if (key === "wrong") return { ok: false, message: "Linear refused this key." } as const;
    return { ok: true, view: { ...away, connected: true, account: "Ada" } } as const;
  };
  const onDisconnect = async () => ({ ok: true, view: away }) as const;
  render(<LinearSection status={away} onConnect={onConnect} onDisconnect={onDisconnect} />);
  const field = screen.getByLabelText<HTMLInputElement>("Linear API key");
  const connect = screen.getByRole("button", { name: "Connect" });
  fireEvent.click(connect);
  expect(keys).toEqual([]);
  fireEvent.change(field, { target: { value: "wrong" } });
  fireEvent.click(connect);
  expect(await screen.findByText("Linear refused this key.")).toBeTruthy();
  expect(field.value).toBe("wrong");
  fireEvent.change(field, { target: { value: " right " } });
  fireEvent.click(connect);
  fireEvent.click(await screen.findByRole("button", { name: "Disconnect" }));
  expect(keys).toEqual(["wrong", "right"]);
  expect(await screen.findByText("Not connected.")).toBeTruthy();
});

test("an answer comes into view, and what stands there from the start moves nothing", async () => {
  const shown: (string | null)[] = [];
  Element.prototype.scrollIntoView = function (this: Element) {
    shown.push(this.textContent);
  };
  const refuse = async () => ({ ok: false, message: "Linear could not be reached." }) as const;
  const stale = { ...away, connected: true, needsReconnect: true };
  render(<LinearSection status={stale} onConnect={refuse} onDisconnect={refuse} />);
  expect(screen.getByRole("alert").textContent).toBe("Linear refused this key. Paste a new one.");
  const disconnect = screen.getByRole("button", { name: "Disconnect" });
  disconnect.focus();
  fireEvent.click(disconnect);
  await screen.findByText("Linear could not be reached.");
  expect(shown).toEqual(["Linear could not be reached."]);
});
