import type { BusSource } from "../bus/bus.ts";

const UPDATE = {
  path: "/com/canonical/unity/launcherentry/1",
  interface: "com.canonical.Unity.LauncherEntry",
  member: "Update",
  types: "sa{sv}",
};

/** The count on the app's icon in docks that know this signal. `entry` is its desktop entry. */
export async function showLauncherCount(bus: BusSource, entry: string, count: number) {
  const open = await bus();
  open?.signal(UPDATE, `application://${entry}`, {
    count: open.variant("x", BigInt(count)),
    "count-visible": open.variant("b", count > 0),
  });
}
