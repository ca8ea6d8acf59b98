export type InviteCommand = { kind: "guests" } | { kind: "invite" | "remove"; who: string };

/** What a line typed under a session asks for; nothing when it is no such command. */
export function inviteCommand(text: string): InviteCommand | undefined {
  const line = text.trim();
  if (line === "/guests") return { kind: "guests" };
  const [, verb, who = ""] = /^\/(invite|remove)(\s.*)?$/s.exec(line) ?? [];
  return verb === "invite" || verb === "remove" ? { kind: verb, who: who.trim() } : undefined;
}
