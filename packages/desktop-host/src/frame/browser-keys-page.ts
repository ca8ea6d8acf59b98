/**
 * Tells the keys that the browser would act on itself: open a tab, print, reload, go back. The
 * browser runs its source text: it uses nothing from outside.
 */
export function browserKeys(isMac: boolean): (event: KeyboardEvent) => boolean {
  /** With Ctrl: what people edit and move with, which the browser does well. */
  const EDITING = /^(Arrow|Home$|End$|Insert$|Backspace$|Delete$|Enter$|NumpadEnter$)/;
  const EDITING_LETTERS = "ACVXYZ";
  /** With Command: macOS hides the app, puts a window into the Dock and goes to the next one. */
  const MAC_LETTERS = "HM";

  return (event) => {
    const { code, ctrlKey, altKey, metaKey, shiftKey } = event;
    // Editing steps that the host asks for arrive as a press without a key.
    if (code === "" || event.getModifierState("AltGraph")) return false;
    if (/^F\d+$/.test(code)) return !(code === "F10" && shiftKey);
    if (/^(Browser|Launch)/.test(code) || (code === "Escape" && shiftKey)) return true;
    // The number is that of the letter on the key, wherever a layout has it.
    const letter = String.fromCharCode(event.keyCode);
    const isOfMac = MAC_LETTERS.includes(letter) || code === "Backquote";
    // With both, macOS turns to a full screen, looks up a word or shows emoji.
    if (isMac && metaKey && (ctrlKey || isOfMac)) return false;
    if (isMac ? metaKey : ctrlKey) {
      const clearsHistory = shiftKey && code === (isMac ? "Backspace" : "Delete");
      return altKey || clearsHistory || !(EDITING.test(code) || EDITING_LETTERS.includes(letter));
    }
    return !isMac && (altKey || metaKey);
  };
}
