import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { canStartBus, startTestBus } from "../bus/test-bus.ts";
import { eventually } from "../test-wait.ts";
import { DesktopTheme } from "./theme.ts";

describe.skipIf(!canStartBus)("with a settings portal", () => {
  let bus: Awaited<ReturnType<typeof startTestBus>>;
  beforeAll(async () => {
    bus = await startTestBus();
  });
  afterAll(() => bus?.stop());

  test("the theme is the portal's, and its changes are told", async () => {
    const desktop = await bus.connect();
    const scheme = (value: number) => desktop.variant("u", value);
    const tell = desktop.publish({
      path: "/org/freedesktop/portal/desktop",
      interface: "org.freedesktop.portal.Settings",
      properties: {},
      methods: {
        Read: { takes: "ss", gives: "v", run: () => desktop.variant("v", scheme(1)) },
      },
      signals: { SettingChanged: "ssv" },
    });
    const theme = new DesktopTheme(() => bus.connect());
    await theme.followPortal();
    await desktop.takeName("org.freedesktop.portal.Desktop"); // it starts only when the browser asks it
    await eventually(() => expect(theme.isDark()).toBe(true));

    const heard = vi.fn();
    theme.onChange(heard);
    tell("SettingChanged", "org.freedesktop.appearance", "accent-color", scheme(2));
    tell("SettingChanged", "org.freedesktop.appearance", "color-scheme", scheme(2));
    await eventually(() => expect(heard).toHaveBeenCalledOnce());
    expect(theme.isDark()).toBe(false);

    // Without a word of the portal's, the theme's name counts, and the browser must be told.
    theme.hearName("Adwaita-dark");
    expect(theme.isDark()).toBe(false);
    tell("SettingChanged", "org.freedesktop.appearance", "color-scheme", scheme(0));
    await eventually(() => expect([theme.isDark(), theme.isDarkByName()]).toEqual([true, true]));
    theme.hearName("Darkroom");
    expect([theme.isDark(), theme.isDarkByName()]).toEqual([false, false]);
  });
});
