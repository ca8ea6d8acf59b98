import type { BusSource } from "../bus/bus.ts";

const LAUNCHER = {
  path: "/com/canonical/unity/launcherentry/1",
  name: "com.canonical.Unity.LauncherEntry",
};

/** The count on the app's icon in docks that know this signal. `entry` is its desktop entry. */
export async function showLauncherCount(bus: BusSource, entry: string, count: number) {
  const open = await bus();
  open?.signal(LAUNCHER.path, LAUNCHER.name, "Update", "sa{sv}", `application://${entry}`, {
    count: open.variant("x", BigInt(count)),
    "count-visible": open.variant("b", count > 0),
  });
}
