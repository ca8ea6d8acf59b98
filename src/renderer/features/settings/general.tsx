import { keptStorage } from "@quillmere/ui/live/kept-storage.ts";
import {
  SettingsRow,
  SettingsRows,
  SettingsSectionBlock,
  SettingsSwitch,
} from "@quillmere/ui/settings/settings-rows.tsx";
import { useEffect, useState } from "react";
import {
  loadNotificationPrefs,
  NOTIFICATION_PREFS,
  saveNotificationPref,
} from "../../notifications/notification-prefs.ts";

/** What the person is told about. It is kept for all windows, on every backend. */
export function General() {
  const [prefs, setPrefs] = useState(() => loadNotificationPrefs(keptStorage));
  useEffect(() => {
    const followOtherWindows = () => setPrefs(loadNotificationPrefs(keptStorage));
    window.addEventListener("storage", followOtherWindows);
    return () => window.removeEventListener("storage", followOtherWindows);
  }, []);
  return (
    <SettingsSectionBlock
      title="Notifications"
      detail="What Quillmere tells you when you are looking elsewhere. Only your own work notifies."
    >
      <SettingsRows>
        {NOTIFICATION_PREFS.map(({ kind, label, description }) => (
          <SettingsRow key={kind} title={label} detail={description}>
            <SettingsSwitch
              label={label}
              on={prefs.get(kind) ?? false}
              onChange={(isOn) => setPrefs(saveNotificationPref(keptStorage, kind, isOn))}
            />
          </SettingsRow>
        ))}
      </SettingsRows>
    </SettingsSectionBlock>
  );
}
