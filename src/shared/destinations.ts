/** The sidebar's places, in its order. */
export const DESTINATIONS = [
  "home",
  "wendrel",
  "inbox",
  "issues",
  "sessions",
  "knowledge",
  "projects",
  "teams",
  "people",
  "views",
  "agents",
] as const;

export type Destination = (typeof DESTINATIONS)[number];

export const DESTINATION_LABEL: Record<Destination, string> = {
  home: "Home",
  wendrel: "Wendrel",
  inbox: "Inbox",
  issues: "Issues",
  sessions: "Sessions",
  knowledge: "Knowledge",
  projects: "Projects",
  teams: "Teams",
  people: "People",
  views: "Saved views",
  agents: "Agents",
};

export function isDestination(value: unknown): value is Destination {
  return DESTINATIONS.some((destination) => destination === value);
}
