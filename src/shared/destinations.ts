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

export function isDestination(value: unknown): value is Destination {
  return DESTINATIONS.some((destination) => destination === value);
}
