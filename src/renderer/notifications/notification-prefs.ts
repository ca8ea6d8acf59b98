import {
  type KeyStore,
  readStoredRecord,
  writeStoredJson,
} from "@quillmere/ui/live/stored-json.ts";

const STORAGE_KEY = "quillmere.desktop.notifications.v1";

/** What a person can turn on and off, in the order of the settings. */
export const NOTIFICATION_PREFS = [
  {
    kind: "needs-input",
    key: "notify.session.needsInput",
    label: "A session needs you",
    description: "One of your sessions has a question, a plan to approve, or asks for permission.",
    isOn: true,
  },
  {
    kind: "pr-ready",
    key: "notify.session.prReady",
    label: "A pull request is ready",
    description: "One of your sessions opened a pull request and handed it back.",
    isOn: true,
  },
  {
    kind: "failed",
    key: "notify.session.failed",
    label: "A session failed",
    description: "One of your sessions stopped on an error.",
    isOn: true,
  },
  {
    kind: "finished",
    key: "notify.session.finished",
    label: "A session finished with a pull request",
    description: "One of your sessions ended after opening a pull request.",
    isOn: true,
  },
  {
    kind: "mention",
    key: "notify.inbox.mention",
    label: "Someone mentions you",
    description: "A teammate mentions you in a session or on an issue.",
    isOn: true,
  },
  {
    kind: "assignment",
    key: "notify.inbox.assignment",
    label: "Someone assigns you an issue",
    description: "A teammate assigns an issue to you.",
    isOn: true,
  },
  {
    kind: "focus",
    key: "notify.focus",
    label: "Focus",
    description:
      "Hold everything except what needs you: questions, approvals, mentions and assignments.",
    isOn: false,
  },
  {
    kind: "sound",
    key: "notify.sound",
    label: "Play a sound",
    description: "Notifications are silent unless this is on.",
    isOn: false,
  },
] as const;

export type NotificationPref = (typeof NOTIFICATION_PREFS)[number]["kind"];
export type NotificationPrefs = ReadonlyMap<NotificationPref, boolean>;

/** Each at its default until the person chose. */
export function loadNotificationPrefs(storage: KeyStore): NotificationPrefs {
  const stored = readStoredRecord(storage, STORAGE_KEY);
  return new Map(
    NOTIFICATION_PREFS.map(({ kind, key, isOn }) => {
      const chosen = stored[key];
      return [kind, typeof chosen === "boolean" ? chosen : isOn];
    }),
  );
}

export function saveNotificationPref(
  storage: KeyStore,
  kind: NotificationPref,
  isOn: boolean,
): NotificationPrefs {
  const prefs = new Map(loadNotificationPrefs(storage)).set(kind, isOn);
  const stored = NOTIFICATION_PREFS.map((pref) => [pref.key, prefs.get(pref.kind)]);
  writeStoredJson(storage, STORAGE_KEY, Object.fromEntries(stored));
  return prefs;
}
