// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { ada, fernhill, harbour } from "../../lib/test-state.ts";
import { App } from "../../shell/app.tsx";
import { TestBridge } from "../../test-bridge.ts";
import goOn from "../go-on/index.tsx";
import makeTeam from "./index.tsx";

beforeAll(() => makeTeam.Component.preload?.());
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

test("people are invited to the team that was made, once the window shows it", async () => {
  const teams = [fernhill, harbour].map((team) => ({ ...team, admin: true }));
  const viewOf = (shown: typeof fernhill) => ({
    signedIn: true,
    team: { ...shown, admin: true, members: 1 },
    teams,
  });
  const invite = vi.fn(async () => ({
    ok: true as const,
    view: viewOf(fernhill),
    message: "Invited Ben.",
  }));
  const background = new TestBridge({
    state: { hostedAccount: ada, localPerTeam: true, localWorkspace: harbour },
    members: {
      team: {
        localTeam: async () => viewOf(background.state.localWorkspace ?? harbour),
        localTeamInvitations: async () => ({ ok: true, invitations: [] }),
        inviteToLocalTeam: invite,
      },
      shell: {
        // Another workspace has tabs of its own.
        getTabs: async () => ({}),
        switchLocalWorkspace: async () => background.publish({ localWorkspace: fernhill }),
      },
    },
  });
  const { bridge, state } = background;
  const initialRoute = { kind: "make-team", team: fernhill.orgId } as const;
  const window = { bridge, initialState: state, initialRoute, features: [makeTeam, goOn] };
  render(<App {...window} />);

  const open = await screen.findByRole("button", { name: "Open Fernhill to invite people" });
  expect(screen.queryByLabelText("Email address to invite")).toBeNull();
  fireEvent.click(open);
  const box = await screen.findByLabelText("Email address to invite");
  fireEvent.change(box, { target: { value: " ben@example.com " } });
  fireEvent.click(screen.getByRole("button", { name: "Invite" }));
  expect(await screen.findByText("Invited Ben.")).toBeTruthy();
  expect(invite).toHaveBeenCalledExactlyOnceWith("ben@example.com");
});
