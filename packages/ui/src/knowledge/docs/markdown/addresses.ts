const SCHEME = /^([a-z][a-z\d+.-]*):/i;
const CONTROL = /[\p{Cc}\s]/gu;

/** They run code or reach into this computer, so a shared doc never links to them. */
const FORBIDDEN = new Set(["javascript", "data", "vbscript", "file", "blob"]);

/** Whether a link may lead there. Browsers skip blanks and control characters, so these hide nothing. */
export function isSafeAddress(address: string): boolean {
  const scheme = SCHEME.exec(address.replaceAll(CONTROL, ""))?.[1];
  return !FORBIDDEN.has(scheme?.toLowerCase() ?? "");
}
