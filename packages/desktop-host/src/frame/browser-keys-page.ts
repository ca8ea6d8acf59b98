/**
 * Tells the keys that the browser would act on itself: open a tab, print, reload, go back. The
 * browser runs its source text: it uses nothing from outside.
 */
export function browserKeys(isMac: boolean): (event: KeyboardEvent) => boolean {
  /** With Ctrl: what people edit and move with, which the browser does well. */
  const EDITING = ["KeyA", "KeyC", "KeyV", "KeyX", "KeyY", "KeyZ", "Insert"];
  /** With Command: macOS hides the app, puts a window into the Dock and goes to the next one. */
  const OF_MAC = ["KeyH", "KeyM", "Backquote"];
  const MOVING = /^(Arrow|Home$|End$|Backspace$|Delete$|Enter$|NumpadEnter$)/;

  return (event) => {
    const { code, ctrlKey, altKey, metaKey, shiftKey } = event;
    // Editing steps that the host asks for arrive as a press without a key.
    if (code === "" || event.getModifierState("AltGraph")) return false;
    if (/^F\d+$/.test(code)) return !(code === "F10" && shiftKey);
    if (/^(Browser|Launch)/.test(code) || (code === "Escape" && shiftKey)) return true;
    // With both, macOS turns to a full screen, looks up a word or shows emoji.
    if (isMac && metaKey && (ctrlKey || OF_MAC.includes(code))) return false;
    if (isMac ? metaKey : ctrlKey) {
      const clearsHistory = shiftKey && code === (isMac ? "Backspace" : "Delete");
      return altKey || clearsHistory || !(EDITING.includes(code) || MOVING.test(code));
    }
    return !isMac && (altKey || metaKey);
  };
}
