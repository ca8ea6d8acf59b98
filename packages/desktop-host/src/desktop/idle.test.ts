import { expect, onTestFinished, test } from "vitest";
import { canStartBus, startTestBus } from "../bus/test-bus.ts";
import { gnomeIdleMs } from "./idle.ts";

test.skipIf(!canStartBus)("GNOME tells how long nobody was there, others nothing", async () => {
  const testBus = await startTestBus();
  onTestFinished(() => testBus.stop());
  const bus = () => testBus.connect();
  expect(await gnomeIdleMs(bus)).toBeUndefined();

  const gnome = await testBus.connect();
  gnome.publish({
    path: "/org/gnome/Mutter/IdleMonitor/Core",
    interface: "org.gnome.Mutter.IdleMonitor",
    properties: {},
    methods: { GetIdletime: { takes: "", gives: "x", run: () => 301_000 } },
    signals: {},
  });
  await gnome.takeName("org.gnome.Mutter.IdleMonitor");
  expect(await gnomeIdleMs(bus)).toBe(301_000);
  expect(await gnomeIdleMs(async () => undefined)).toBeUndefined();
});
