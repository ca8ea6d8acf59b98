// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { ada, fernhill, harbour, localState } from "../../lib/test-state.ts";
import { App } from "../../shell/app.tsx";
import { TestBridge } from "../../test-bridge.ts";
import makeTeam from "./index.tsx";

beforeAll(() => makeTeam.Component.preload?.());
afterEach(cleanup);
// The test page lays nothing out.
Element.prototype.scrollIntoView = () => {};

/** Ada has made Fernhill; the window shows this team. */
function openSteps(shown: typeof fernhill) {
  const teams = [fernhill, harbour].map((team) => ({ ...team, admin: true }));
  const view = { signedIn: true, team: { ...shown, admin: true, members: 1 }, teams };
  const team = {
    localTeam: async () => view,
    localTeamInvitations: async () => ({ ok: true as const, invitations: [] }),
    inviteToLocalTeam: vi.fn(async () => ({ ok: true as const, view, message: "Invited Ben." })),
  };
  const switchLocalWorkspace = vi.fn(async () => localState());
  const { bridge, state } = new TestBridge({
    state: { hostedAccount: ada, localPerTeam: true, localWorkspace: shown },
    members: { team, shell: { switchLocalWorkspace } },
  });
  const initialRoute = { kind: "make-team", team: fernhill.orgId } as const;
  render(
    <App bridge={bridge} initialState={state} initialRoute={initialRoute} features={[makeTeam]} />,
  );
  return { invite: team.inviteToLocalTeam, switchLocalWorkspace };
}

const invitee = "Email address to invite";

test("who has made a team invites people to it in the next step", async () => {
  const { invite } = openSteps(fernhill);
  const box = await screen.findByLabelText(invitee);
  fireEvent.change(box, { target: { value: " ben@example.com " } });
  fireEvent.click(screen.getByRole("button", { name: "Invite" }));
  expect(await screen.findByText("Invited Ben.")).toBeTruthy();
  expect(invite).toHaveBeenCalledExactlyOnceWith("ben@example.com");
});

test("nobody is invited to the team that the window happens to show", async () => {
  const { switchLocalWorkspace } = openSteps(harbour);
  fireEvent.click(await screen.findByRole("button", { name: "Open Fernhill to invite people" }));
  await waitFor(() => expect(switchLocalWorkspace).toHaveBeenCalledWith(fernhill.orgId));
  expect(screen.queryByLabelText(invitee)).toBeNull();
});
