// @vitest-environment jsdom
import { payloadOf } from "@quillmere/ui/issues/test-issues.ts";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { CallResult } from "../../shared/channels.ts";
import projects from "../features/projects/index.tsx";
import teams from "../features/teams/index.tsx";
import views from "../features/views/index.tsx";
import { App } from "../shell/app.tsx";
import { TestBridge } from "../test-bridge.ts";

// jsdom has no scrollIntoView, so a component that calls it would throw here.
Element.prototype.scrollIntoView = () => {};
afterEach(() => {
  cleanup();
  // This takes back the hasFocus spy of lookAway, which would otherwise decide the focus of the
  // next test's window.
  vi.restoreAllMocks();
});

const ID = "5f0c9a52-0000-4000-8000-000000000001";
/**
 * The fields that the project and team answers share; each row below adds the rest of its own
 * shape.
 */
const place = { entityId: ID, name: "Tides", archived: false, openIssueCount: 0 };
const about = { description: null, hue: null, leads: [], provider: null, issueCount: 0 };
const view = { id: ID, name: "Tides", surface: "issues", scope: "shared", mine: false, query: {} };

/**
 * The spy is in place before the event goes out, so a listener that asks document.hasFocus() gets
 * the answer that fits the event. The async act lets promise work started by the event run before
 * the test goes on.
 */
const lookAway = (isAway: boolean) =>
  act(async () => {
    vi.spyOn(document, "hasFocus").mockReturnValue(!isAway);
    window.dispatchEvent(new Event(isAway ? "blur" : "focus"));
  });

// The kind of a row is both the route and the stem of the path it reads: "team" opens { kind:
// "team" } and is answered at "teams.detail".
test.each([
  { kind: "project", data: { project: { ...place, ...about }, issues: [], truncated: false } },
  {
    kind: "team",
    data: { team: { ...place, members: [] }, members: [], issues: [], truncated: false },
  },
  { kind: "view", data: { ...view, updatedAt: "2026-11-04T10:00:00.000Z" } },
] as const)(
  "a $kind that somebody deletes closes while it is open, and takes no new issue",
  async (row) => {
    // The answer function reads this at each call, so flipping it changes the next read without a
    // new bridge.
    let isDeleted = false;
    const gone: CallResult = { ok: false, error: { code: "NOT_FOUND", message: "Not found." } };
    const answer = (path: string): CallResult => {
      if (path === `${row.kind}s.detail`) return isDeleted ? gone : { ok: true, data: row.data };
      // Other paths get an empty list, except issues.list, whose callers need a whole payload.
      return { ok: true, data: path === "issues.list" ? payloadOf([]) : [] };
    };
    const { bridge, state } = new TestBridge({ answer });
    render(
      <App
        bridge={bridge}
        initialState={state}
        initialRoute={{ kind: row.kind, id: ID }}
        features={[projects, teams, views].flat()}
      />,
    );
    // Only the heading counts, because findByText fails on more than one match and the name may
    // stand elsewhere in the window too.
    expect(await screen.findByText("Tides", { selector: "h1, h1 *" })).toBeTruthy();
    expect(screen.getByRole("button", { name: /New issue/ })).toBeTruthy();
    // The flag alone sends nothing to the page. Losing and regaining focus is what gives it cause
    // to read again, and that read gets NOT_FOUND.
    isDeleted = true;
    await lookAway(true);
    await lookAway(false);
    const told = "You do not have access to this, or it does not exist.";
    expect(await screen.findByText(told)).toBeTruthy();
    expect(screen.queryByRole("button", { name: /New issue/ })).toBeNull();
    // Without a selector this covers the whole document, so a tab that still carried the name
    // would fail it too. ObjectPage puts the list's title there once the failure is locked.
    expect(screen.queryByText("Tides")).toBeNull();
  },
);

test.each([
  { show: "assigned", name: /^My issues/ },
  { show: "backlog", name: /^Backlog/ }, // as the workspace's own list offers it
])("a view saved with $show opens on that, and leads back to it", async ({ show, name }) => {
  const saved = { ...view, query: { show }, updatedAt: "2026-11-04T10:00:00.000Z" };
  const answer = (path: string): CallResult => {
    if (path === "views.detail") return { ok: true, data: saved };
    return { ok: true, data: path === "issues.list" ? payloadOf([]) : [] };
  };
  const { bridge, state } = new TestBridge({ answer });
  const initialRoute = { kind: "view", id: ID } as const;
  const features = [views].flat();
  render(
    <App bridge={bridge} initialState={state} initialRoute={initialRoute} features={features} />,
  );
  // The same element is used to the end, so the saved choice has to stay in the list after another
  // is picked. Were it taken out, the last click would land on a detached node and isChosen would
  // stay false.
  const choice = await screen.findByRole("radio", { name });
  const isChosen = () => choice.getAttribute("aria-checked") === "true";
  expect(isChosen()).toBe(true);
  fireEvent.click(screen.getByRole("radio", { name: /^All issues/ }));
  expect(isChosen()).toBe(false);
  fireEvent.click(choice);
  expect(isChosen()).toBe(true);
});
