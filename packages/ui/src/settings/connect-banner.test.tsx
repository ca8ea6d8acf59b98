// @vitest-environment jsdom
import { cleanup, createEvent, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { GitHubPanel, type GitHubPanelProps } from "./github-panel.tsx";
import type { ConnectParams } from "./github-words.ts";
import { NOT_CONNECTED } from "./test-github.ts";
import { TrackersPanel } from "./trackers-panel.tsx";

afterEach(cleanup);

const ok = async () => ({ ok: true, data: null }) as const;
const panel = (props: Partial<GitHubPanelProps>) => (
  <GitHubPanel status={NOT_CONNECTED} now={0} onMark={ok} onRemove={ok} onRestore={ok} {...props} />
);

const GENERAL = "GitHub could not be connected. Try again in a minute.";
test.each<{ params: ConnectParams; role: "status" | "alert"; says: string | undefined }>([
  {
    params: { github: "connected" },
    role: "status",
    says: "GitHub is connected. The repositories below are ready for cloud sessions.",
  },
  {
    params: { github: "error", reason: "state_expired" },
    role: "alert",
    says: "That GitHub link expired. Click Connect GitHub below to start again.",
  },
  { params: { github: "error", reason: "constructor" }, role: "alert", says: GENERAL },
  { params: { github: "error" }, role: "alert", says: GENERAL },
  { params: { reason: "state_expired" }, role: "alert", says: undefined },
])("who comes back from GitHub with $params reads $says", ({ params, role, says }) => {
  render(panel({ params }));
  expect(screen.queryByRole(role)?.textContent).toBe(says);
});

test("a way into the web app is followed there, or handed to the app around", () => {
  const onOpenWeb = vi.fn();
  const follow = () => {
    const link = screen.getByRole("link", { name: "Connect GitHub" });
    const click = createEvent.click(link);
    fireEvent(link, click);
    return click.defaultPrevented;
  };
  const { rerender } = render(panel({ onOpenWeb }));
  expect(follow()).toBe(true);
  expect(onOpenWeb).toHaveBeenCalledWith("/settings/integrations");
  rerender(panel({}));
  expect(follow()).toBe(false);
});

test("what came of a tracker's consent stands above the trackers", () => {
  const banner = { tone: "error", text: "Linear did not answer." } as const;
  const writes = { onConnect: ok, onResync: ok, onDisconnect: ok };
  const onMove = async () => ({ ok: false, error: "" }) as const;
  render(<TrackersPanel entries={[]} now={0} banner={banner} onMove={onMove} {...writes} />);
  expect(screen.getByRole("alert").textContent).toBe(banner.text);
});
