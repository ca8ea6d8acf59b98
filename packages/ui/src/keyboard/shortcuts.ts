import { combosFor, KEYMAP, type KeymapAction } from "@quillmere/session-runtime/keymap.ts";

export type Platform = "mac" | "windows" | "linux";
export type KeyHost = "web" | "desktop";

type Held = Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">;
export type KeyPress = Held & Pick<KeyboardEvent, "key" | "code" | "keyCode">;

/** The web app's combinations, by the names its screens use. */
const APP = {
  search: "find",
  wendrel: "wendrel",
  newTab: "newTab",
  closeTab: "closeTab",
  reopenTab: "reopenTab",
  prevTab: "prevTab",
  nextTab: "nextTab",
} as const;
export type AppAction = keyof typeof APP;

/** Browsers on Linux keep Alt with a digit for their own tabs. */
const JUMP: Record<Platform, readonly string[]> = {
  mac: ["alt"],
  windows: ["alt"],
  linux: ["alt", "shift"],
};

const CODES = new Map([
  ["enter", "Enter"],
  ["backspace", "Backspace"],
  ["tab", "Tab"],
  ["esc", "Escape"],
]);

/** The keys of a US keyboard whose signs stand in combinations: without and with Shift, and their `keyCode`. */
const SIGN_KEYS = [
  { code: "BracketLeft", signs: "[{", number: 219 },
  { code: "BracketRight", signs: "]}", number: 221 },
  { code: "Slash", signs: "/?", number: 191 },
  { code: "Comma", signs: ",<", number: 188 },
  { code: "Period", signs: ".>", number: 190 },
];

const MAC = new Map([
  ["mod", "⌘"],
  ["ctrl", "⌃"],
  ["alt", "⌥"],
  ["shift", "⇧"],
  ["enter", "↵"],
  ["backspace", "⌫"],
  ["tab", "Tab"],
  ["esc", "Esc"],
]);

const OTHER = new Map([
  ["mod", "Ctrl"],
  ["ctrl", "Ctrl"],
  ["alt", "Alt"],
  ["shift", "Shift"],
  ["enter", "Enter"],
  ["backspace", "Backspace"],
  ["tab", "Tab"],
  ["esc", "Esc"],
]);

/** What a browser tells about the system it runs on. */
export interface SystemFacts {
  userAgentData?: { platform?: string };
  platform?: string;
  userAgent?: string;
}

/** The reader's platform; phones and tablets count by the keys that are put to them. */
export function platformOf({ userAgentData, platform, userAgent }: SystemFacts): Platform {
  const system = userAgentData?.platform || platform || userAgent || "";
  if (/mac|iphone|ipad|ipod/i.test(system)) return "mac";
  return /linux|x11|cros|chrome os|android/i.test(system) ? "linux" : "windows";
}

/** The platform behind the operating system's name as the app's background process says it. */
export function platformOfBridge(name: string): Platform {
  if (name === "darwin") return "mac";
  return name === "linux" ? "linux" : "windows";
}

export function appShortcut(action: AppAction): string {
  return combosFor(APP[action], "web")[0] ?? "";
}

/** Whether exactly these modifiers are held. */
export function holds(press: Held, modifiers: readonly string[], platform: Platform): boolean {
  const hasMod = modifiers.includes("mod");
  const isMac = platform === "mac";
  return (
    press.altKey === modifiers.includes("alt") &&
    press.shiftKey === modifiers.includes("shift") &&
    press.metaKey === (hasMod && isMac) &&
    press.ctrlKey === (modifiers.includes("ctrl") || (hasMod && !isMac))
  );
}

export function matchesShortcut(press: KeyPress, combo: string, platform: Platform): boolean {
  const parts = combo.split("+");
  const key = parts.at(-1) ?? "";
  const { code, shiftKey } = onUsKeyboard(press);
  const { altKey, ctrlKey, metaKey } = press;
  const held = { altKey, ctrlKey, metaKey, shiftKey };
  return code === codeOf(key) && holds(held, parts.slice(0, -1), platform);
}

/**
 * The key of a US keyboard that has the pressed letter or sign, and whether it needs Shift there.
 * `keyCode` is the one of that key, also when Option changed the character; on layouts without Latin
 * letters it is the one of the key's place.
 */
function onUsKeyboard({ key, code, keyCode, shiftKey }: KeyPress): {
  code: string;
  shiftKey: boolean;
} {
  // A press that a program makes may have no number.
  if (keyCode === 0) return { code, shiftKey };
  const letter = String.fromCharCode(keyCode);
  if (/^[A-Z]$/.test(letter)) return { code: `Key${letter}`, shiftKey };
  const place = SIGN_KEYS.find((each) => each.code === code);
  if (place?.number === keyCode || code.startsWith("Numpad")) return { code, shiftKey };
  const signKey = SIGN_KEYS.find(({ signs }) => signs.includes(key));
  if (signKey) return { code: signKey.code, shiftKey: signKey.signs.indexOf(key) === 1 };
  return { code: place || code.startsWith("Key") ? "" : code, shiftKey };
}

function codeOf(key: string): string {
  if (/^[a-z]$/.test(key)) return `Key${key.toUpperCase()}`;
  const sign = SIGN_KEYS.find(({ signs }) => signs.startsWith(key));
  return sign?.code ?? CODES.get(key) ?? (/^\d$/.test(key) ? `Digit${key}` : key);
}

/** The action that a press asks for: the first in the table with a matching combination. */
export function actionFor(
  press: KeyPress,
  host: KeyHost,
  platform: Platform,
): KeymapAction | undefined {
  return KEYMAP.find(({ action }) =>
    combosFor(action, host).some((combo) => matchesShortcut(press, combo, platform)),
  )?.action;
}

/** The index of the tab that a digit from 1 to 9 asks for in the web app. */
export function jumpIndex(press: KeyPress, platform: Platform): number | undefined {
  const digit = digitOf(press);
  return digit > 0 && holds(press, JUMP[platform], platform) ? digit - 1 : undefined;
}

/** The tab that a digit asks for on the desktop, where 9 is the last one. The web's keys work too. */
export function desktopJump(press: KeyPress, platform: Platform): number | "last" | undefined {
  const digit = digitOf(press);
  if (digit > 0 && holds(press, ["mod"], platform)) return digit === 9 ? "last" : digit - 1;
  return jumpIndex(press, platform);
}

/** 0 for every other key. */
function digitOf({ code }: KeyPress): number {
  return Number(/^Digit([1-9])$/.exec(code)?.[1] ?? 0);
}

/** A combination as the reader's keyboard labels it: "⇧⌘T" or "Shift+Ctrl+T". */
export function formatShortcut(combo: string, platform: Platform): string {
  const names = platform === "mac" ? MAC : OTHER;
  return combo
    .split("+")
    .map((part) => names.get(part) ?? (part.length === 1 ? part.toUpperCase() : part))
    .join(platform === "mac" ? "" : "+");
}

/** The keys to show for an action; "" when the host binds none. */
export function keyLabel(action: string, host: KeyHost, platform: Platform): string {
  const combo = combosFor(action, host)[0];
  return combo ? formatShortcut(combo, platform) : "";
}
