import type {
  MemoryProgress,
  MemorySettingsView,
  MemorySetup,
  MemorySlots,
  MemoryVersion,
} from "@quillmere/schema/procedures/memory.ts";

/** Names that fit into one row of options. */
const SETUP_SHORT = new Map([
  ["off", "Off"],
  ["summary", "Summary"],
  ["summary-with-trial", "Summary, with trial"],
  ["detailed", "Detailed"],
]);

/** Counts leave out what the reader may not see; the bill does not. */
const NOT_SHOWN = "plus any private sessions you are not shown";

export const setupName = ({ id, label }: MemorySetup): string => SETUP_SHORT.get(id) ?? label;

/** An amount in US dollars. One below a cent has as many places as it takes to be more than nothing. */
export function usd(amount: number): string {
  const places = amount > 0 && amount < 0.01 ? Math.ceil(-Math.log10(amount)) : 2;
  return `$${amount.toFixed(places)}`;
}

const grouped = (number: number): string => number.toLocaleString("en-US");

/** "1 note", "1,204 notes". */
export const counted = (number: number, one: string): string =>
  `${grouped(number)} ${one}${number === 1 ? "" : "s"}`;

export const isOn = ({ active, shadow }: MemorySlots): boolean => Boolean(active ?? shadow);

function versionOf(view: MemorySettingsView, key: string | null): MemoryVersion | undefined {
  return view.versions.find((version) => version.key === key);
}

export const versionLabel = (view: MemorySettingsView, key: string): string =>
  versionOf(view, key)?.label ?? "An earlier version";

/** What 100 sessions cost: a version on trial is paid for like the one in use. */
function perHundred(view: MemorySettingsView, { active, shadow }: MemorySlots): number {
  const price = (key: string | null) => versionOf(view, key)?.usdPerHundredSessions ?? 0;
  return price(active) + price(shadow);
}

export function costLine(view: MemorySettingsView, setup: MemorySlots): string {
  const price = perHundred(view, setup);
  return price === 0 ? "No cost" : `About ${usd(price)} per 100 sessions`;
}

export const isSame = (one: MemorySlots, other: MemorySlots): boolean =>
  one.active === other.active && one.shadow === other.shadow;

export const currentSetup = (view: MemorySettingsView): MemorySetup | undefined =>
  view.setups.find((setup) => isSame(setup, view));

export function confirmLabel(view: MemorySettingsView, next: MemorySlots): string {
  if (!next.active) return "Turn off memory";
  return isOn(view) ? "Switch" : "Turn on memory";
}

export function statusSentence(view: MemorySettingsView): string {
  if (!isOn(view)) {
    return "Off. Recall searches the sessions themselves, and nothing is read in the background.";
  }
  const active = versionOf(view, view.active)?.label.toLowerCase();
  const shadow = versionOf(view, view.shadow)?.label;
  const served = active
    ? `Everyone's recall gets ${active} from each new session.`
    : "Nobody is shown notes.";
  const trial = shadow
    ? ` ${shadow} are written alongside for a later comparison, and nobody is shown them.`
    : "";
  return `On. ${served}${trial}`;
}

/** Every workspace starts with memory, as soon as something can read its sessions. */
export const defaultSentence = (view: MemorySettingsView): string =>
  isOn(view)
    ? "On by default. Nobody has changed it."
    : "There is no model yet that could read sessions. Add a model key in Settings.";

/** What a change does and costs, before it is made. */
export function startsSentence(view: MemorySettingsView, next: MemorySlots): string {
  if (!isOn(next)) {
    return "Recall stops returning notes at once, for everyone. Nothing more is read and nothing more is spent.";
  }
  const price = perHundred(view, next) / 100;
  const each = price === 0 ? "nothing" : `about ${usd(price)}`;
  if (!isOn(view)) {
    return `From now on, each new session costs ${each} once it goes quiet. Sessions from while it was off are read only if you ask.`;
  }
  return `${catchUpSentence(view, next)} After that, each new session costs ${each}.`;
}

function catchUpSentence(view: MemorySettingsView, { active, shadow }: MemorySlots): string {
  const waiting = [active, shadow].flatMap((key) => {
    const { sessions = 0, capped = false } = view.waitingByVersion[key ?? ""] ?? {};
    const price = versionOf(view, key)?.usdPerHundredSessions ?? 0;
    return key ? [{ sessions, capped, cost: (sessions * price) / 100 }] : [];
  });
  const most = Math.max(0, ...waiting.map(({ sessions }) => sessions));
  if (most === 0) {
    return "Every new session has already been read this way, so switching costs nothing to catch up.";
  }
  const isCapped = waiting.some(({ capped }) => capped);
  const cost = waiting.reduce((sum, version) => sum + version.cost, 0);
  const price = cost === 0 ? "at no cost" : measured(cost, isCapped);
  return `It reads the ${isCapped ? "more than " : ""}${counted(most, "new session")} you can see that are not yet read this way, ${price}.`;
}

const measured = (cost: number, isCapped: boolean): string =>
  `about ${usd(cost)}${isCapped ? " or more" : ""} at the measured rate, ${NOT_SHOWN}`;

/** What reading the sessions older than memory would cost; nothing while there is none to read. */
export function historyOffer(view: MemorySettingsView): string | undefined {
  const { history } = view;
  if (!history || !isOn(view) || history.unread.length === 0 || history.sessions === 0) {
    return undefined;
  }
  const { sessions, capped, usd: cost } = history;
  const verb = sessions === 1 && !capped ? "is" : "are";
  const price = cost === 0 ? "nothing" : measured(cost, capped);
  return `${capped ? "More than " : ""}${counted(sessions, "session")} you can see started before memory was on, and ${verb} not read. Reading them once costs ${price}.`;
}

export function progressLine(progress: MemoryProgress): string {
  const { read, waitingSessions: waiting, waitingCapped, failed, stored } = progress;
  return [
    `${counted(read, "session")} read`,
    ...(waiting > 0 ? [`${waitingCapped ? "more than " : ""}${grouped(waiting)} waiting`] : []),
    ...(failed > 0 ? [`${grouped(failed)} could not be read and will be tried again`] : []),
    counted(stored, "note"),
  ].join(", ");
}

export function searchLine({
  pending,
  pendingCapped,
  lagMs,
}: MemorySettingsView["search"]): string {
  if (pending === 0) return "Up to date";
  const things = `${pendingCapped ? "more than " : ""}${counted(pending, "thing")}`;
  const oldest = lagMs === null ? "" : `, the oldest from ${ago(lagMs)}`;
  return `Not yet caught up with ${things} you wrote${oldest}`;
}

/** "59 seconds ago", "2 minutes ago", "50 hours ago". */
function ago(ms: number): string {
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return `${counted(seconds, "second")} ago`;
  const minutes = Math.round(seconds / 60);
  return minutes < 60
    ? `${counted(minutes, "minute")} ago`
    : `${counted(Math.round(minutes / 60), "hour")} ago`;
}

/** Sessions wait and none was ever read: there may be nothing to read them with. */
export const hasNotBegun = ({ progress }: MemorySettingsView): boolean =>
  progress.some(({ read, waitingSessions }) => read === 0 && waitingSessions > 0);
