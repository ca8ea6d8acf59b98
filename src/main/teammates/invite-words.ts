import type { SessionGuest, TeamActions } from "@quillmere/api-client/daemon-actions.ts";

export function usageOf(kind: "invite" | "remove"): string {
  return kind === "invite"
    ? "/invite <name or email> invites someone into this session."
    : "/remove <name> takes someone out of this session.";
}

export function guestLines(guests: SessionGuest[]): string {
  if (guests.length === 0) return "Nobody else is in this session, and nobody is invited.";
  return guests.map(guestLine).join("\n");
}

function guestLine({ name, state, steer }: SessionGuest): string {
  switch (state) {
    case "joined":
      return `${name}: in the session, ${steer ? "can steer" : "watching"}`;
    case "workspace":
      return `${name}: invited to the workspace, not joined yet`;
    default:
      return `${name}: invited, not in yet`;
  }
}

export function inviteLine(invite: TeamActions["invite"]["result"]): string {
  if ("kind" in invite) {
    const again = invite.replayed ? " (already sent)" : "";
    return `${invite.email} is not on your team yet, so they got an invite to the workspace${again}. Once they join and sign in on Quillmere Local, this session opens for them.`;
  }
  return invite.delivered
    ? `Invited ${invite.name}. They got a notice with one action to join this session.`
    : `Invited ${invite.name}. Their laptop is offline, so the notice reaches them when it is back.`;
}

export function removeLine({ name, cut }: TeamActions["remove"]["result"]): string {
  return cut > 0
    ? `${name} is out of this session. They were told.`
    : `${name}'s invite is taken back. They had not joined.`;
}
