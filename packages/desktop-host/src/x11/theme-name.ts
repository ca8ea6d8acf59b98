import type { XServer } from "./x11.ts";

/** The program that holds the settings which a desktop gives to its X programs, and where. */
const HOLDER = "_XSETTINGS_S0";
const SETTINGS = "_XSETTINGS_SETTINGS";
const THEME_NAME = "Net/ThemeName";

/** Numbers of these kinds take so many bytes; a text has its length before it. */
const TEXT = 1;
const VALUE_BYTES: Record<number, number> = { 0: 4, 2: 8 };
const HEADER_BYTES = 12;

/**
 * Tells the name of the desktop's theme, such as "Adwaita-dark", now and after each change. The program that
 * holds the settings may start later than we, or again.
 */
export async function followThemeName(
  server: XServer,
  onName: (name: string) => void,
): Promise<void> {
  const holdersName = await server.atom(HOLDER);
  let holder = 0;
  const read = async () => {
    const name = textSetting(await server.bytes(holder, SETTINGS), THEME_NAME);
    if (name !== undefined) onName(name);
  };
  const meet = async () => {
    holder = await server.ownerOf(HOLDER);
    if (holder === 0) return;
    server.watch(holder);
    await read();
  };
  server.onEvent(({ name, wid, data }) => {
    const isNewHolder = name === "ClientMessage" && data?.[1] === holdersName;
    if (isNewHolder)
      meet().catch(() => {}); // it may have gone again
    else if (name === "PropertyNotify" && wid === holder) read().catch(() => {}); // after a logout
  });
  await meet();
}

/** The settings stand one after another, each part filled up to four bytes. */
export function textSetting(settings: Buffer, wanted: string): string | undefined {
  const isBig = settings[0] === 1;
  const size = (at: number) => (isBig ? settings.readUInt32BE(at) : settings.readUInt32LE(at));
  const shortSize = (at: number) => (isBig ? settings.readUInt16BE(at) : settings.readUInt16LE(at));
  for (let at = HEADER_BYTES; at + 12 <= settings.length; ) {
    const kind = settings[at] ?? TEXT;
    const nameEnd = at + 4 + shortSize(at + 2);
    const name = settings.toString("latin1", at + 4, nameEnd);
    // The number of its last change stands between name and value.
    const value = filled(nameEnd) + 4;
    if (kind !== TEXT) {
      at = value + (VALUE_BYTES[kind] ?? 0);
      continue;
    }
    const end = value + 4 + size(value);
    if (name === wanted) return settings.toString("utf8", value + 4, end);
    at = filled(end);
  }
  return undefined;
}

function filled(size: number): number {
  return Math.ceil(size / 4) * 4;
}
