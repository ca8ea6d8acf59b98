// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import { renderToString } from "react-dom/server";
import { afterEach, expect, test } from "vitest";
import { PersonDesk, type PersonDeskProps } from "./person-desk.tsx";

afterEach(cleanup);

const NOW = Date.parse("2026-11-04T12:00:00Z");
const desk: PersonDeskProps = {
  principalId: "p",
  name: "Ada Moreno",
  kind: "human",
  isMe: false,
  lastActiveAt: "2026-11-04T11:00:00Z",
  sessionCount: null,
  issues: [],
  sessions: [],
  hasAllSessions: true,
  now: () => NOW,
};

test("the first frame has the time that it is given, and no activity before the page is there", () => {
  const early = <PersonDesk {...desk} initialNow={NOW - 30 * 60_000} />;
  const first = document.createElement("div");
  first.innerHTML = renderToString(early);
  expect(first.textContent).toContain("active 30m ago");
  const bars = first.querySelectorAll("[aria-label='Loading activity'] > [data-none]");
  expect(bars).toHaveLength(14);

  render(early);
  screen.getByText("active 1h ago");
  screen.getByRole("img", { name: "No sessions started in the last 14 days" });
});
