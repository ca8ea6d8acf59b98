import type { BusSource } from "../bus/bus.ts";

const MONITOR = {
  service: "org.gnome.Mutter.IdleMonitor",
  path: "/org/gnome/Mutter/IdleMonitor/Core",
  interface: "org.gnome.Mutter.IdleMonitor",
  member: "GetIdletime",
};

/** How long nobody has used mouse or keyboard on GNOME; undefined on other desktops. */
export async function gnomeIdleMs(bus: BusSource): Promise<number | undefined> {
  const open = await bus();
  if (!open || !(await open.ownerOf(MONITOR.service))) return undefined;
  const [idleMs] = await open.call(MONITOR);
  return Number(idleMs);
}
