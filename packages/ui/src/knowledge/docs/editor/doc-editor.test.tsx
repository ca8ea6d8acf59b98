// @vitest-environment jsdom

import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { testDoc } from "../../test-docs.ts";
import { type DocsApi, desktopDocsApi } from "../api.ts";
import { registerDocsHost } from "../host.tsx";
import { DocEditor, type DocEditorProps } from "./doc-editor.tsx";

beforeEach(() => localStorage.setItem("quillmere.doc.mode", "markdown"));
afterEach(cleanup);

const nobody = () => Promise.reject(new Error("Nobody answers."));
const api: DocsApi = {
  ...desktopDocsApi({ query: nobody, mutate: nobody }, () => null),
  edit: async () => ({ ok: false, conflict: true }),
};

interface Row {
  options: Partial<DocEditorProps>;
  offline: string;
  asksName: boolean;
  /** What can be done when the doc has moved on. */
  offers: string[];
}

test.each<Row>([
  {
    options: {},
    offline: "Offline. Your edits are kept and sync when you are back.",
    asksName: false,
    offers: ["Reload"],
  },
  {
    options: { namedSave: true, offlineText: "No connection", reviewConflicts: true },
    offline: "No connection",
    asksName: true,
    offers: ["Review theirs", "Reload"],
  },
])("an app that sets $options gets $offline and $offers", async (row) => {
  registerDocsHost({ api, connect: nobody, navigation: { open: () => {}, refresh: () => {} } });
  // What one could not send would wait for the next who opens the same doc.
  const doc = testDoc({ entityId: row.offline });
  const detail = { doc, body: "High", revision: 1, version: 1, unsaved: false };
  const places = { people: [], projects: [], teams: [] };
  render(<DocEditor initial={detail} me="ada" places={places} {...row.options} />);
  expect(await screen.findByText(row.offline)).toBeTruthy();
  fireEvent.keyDown(window, { key: "s", code: "KeyS", ctrlKey: true });
  const text = screen.getByLabelText("Doc text, in markdown");
  fireEvent.change(text, { target: { value: "Higher" } });
  const banner = await screen.findByRole("alert");
  const offered = [...banner.querySelectorAll("button")].map(({ textContent }) => textContent);
  expect(offered).toEqual(row.offers);
  expect(screen.queryByRole("region", { name: "Version history" }) !== null).toBe(row.asksName);
});
