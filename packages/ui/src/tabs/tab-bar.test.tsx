// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { OpenTabs, type TabsHost } from "./open-tabs.ts";
import { TabBar, type TabBarProps } from "./tab-bar.tsx";
import { TabsProvider, useTabsArrival } from "./tabs-provider.tsx";
import { tabSet, textOf } from "./test-tabs.ts";

Element.prototype.scrollIntoView = () => {};
afterEach(cleanup);

function openBar(props: TabBarProps, host: Partial<TabsHost> = {}) {
  const store = { load: () => null, save: () => undefined };
  const tabs = new OpenTabs({ store, ...host }, { saved: tabSet("home* issues") });
  render(<TabBar {...props} />, {
    wrapper: ({ children }) => <TabsProvider tabs={tabs}>{children}</TabsProvider>,
  });
  return { shown: () => textOf(tabs.view().tabs) };
}
const newTab = () => screen.getByRole("button", { name: "Open a new tab" });

test.each<{ props: TabBarProps; hint: string }>([
  { props: {}, hint: "New tab (Alt+T)" },
  { props: { host: "desktop" }, hint: "New tab (Ctrl+T)" },
])("with $props the bar shows the keys of its host", ({ props, hint }) => {
  openBar(props);
  expect(newTab().title).toBe(hint);
});

test("the button opens a new tab, unless the app does something else", () => {
  const { shown } = openBar({});
  fireEvent.click(newTab());
  expect(shown()).toMatch(/^home new\?tab=\w+\* issues$/);
  cleanup();
  const onNewTab = vi.fn();
  const other = openBar({ onNewTab });
  fireEvent.click(newTab());
  expect([onNewTab.mock.calls.length, other.shown()]).toEqual([1, "home* issues"]);
});

test("keys that the app reads reach the tabs, and every other key goes on", () => {
  const { shown } = openBar(
    {},
    { readKey: ({ key }) => (key === "2" ? { type: "jump", index: 1 } : undefined) },
  );
  expect(fireEvent.keyDown(document.body, { key: "3" })).toBe(true);
  expect(fireEvent.keyDown(document.body, { key: "2" })).toBe(false);
  expect(shown()).toBe("home issues*");
});

test("only a panel with tabs can tell them where it is", () => {
  const Panel = () => {
    useTabsArrival();
    return null;
  };
  vi.spyOn(console, "error").mockImplementation(() => {});
  const message = "useTabsArrival must be used inside <TabsProvider>.";
  expect(() => render(<Panel />)).toThrow(message);
});
