import { browserKeys } from "../frame/browser-keys-page.ts";
import type { HostWindow } from "../host.ts";
import { HOST_STYLE } from "../host-style.ts";
import { pageScript } from "../pages/page-script.ts";
import type { PageSession } from "../pages/page-session.ts";
import type { DialogOptions } from "../windows/windows.ts";
import { type DialogMessage, type DialogSettings, dialogPage } from "./dialog-page.ts";
import { DIALOG_STYLE, DIALOG_WIDTH } from "./dialog-style.ts";

/** Opens a small window with an empty page, hidden until it is shown. */
export type OpenDialog = (options: DialogOptions) => {
  window: HostWindow;
  resize(width: number, height: number): void;
};

export type BoxOptions = Omit<DialogSettings, "binding" | "style"> & {
  title: string;
  background: string;
  parent: HostWindow | null;
  /** It takes no answer in its first moment. */
  comesUnasked?: boolean;
};

const WORLD = "quillmere-dialog";
const BINDING = "tellDialog";

/** A box that has not drawn by then, on a computer that had no time for it, never may. */
const PATIENCE_MS = 3000;

/** So long somebody who did not wait for a box needs to notice it. */
const NOTICE_MS = 500;

/** Shows a message box and answers the button; nothing when it was closed without one. */
export function showMessageBox(
  open: OpenDialog,
  { title, background, parent, comesUnasked = false, ...content }: BoxOptions,
): Promise<{ button: number; field: string } | undefined> {
  const settings = { ...content, binding: BINDING, style: HOST_STYLE + DIALOG_STYLE };
  const source = pageScript(dialogPage, settings, { browserKeys });
  const answer = Promise.withResolvers<{ button: number; field: string } | undefined>();
  const show = (patienceMs: number) => {
    let late: NodeJS.Timeout | undefined;
    let isNoticed = !comesUnasked;
    const hear = (message: DialogMessage) => {
      clearTimeout(late);
      if (message.is === "drawn") {
        dialog.resize(message.width, message.height);
        dialog.window.show();
        setTimeout(() => {
          isNoticed = true;
        }, NOTICE_MS);
        return;
      }
      if (!isNoticed) return;
      answer.resolve(message.is === "button" ? message : undefined);
      dialog.window.close();
    };
    const replace = () => {
      hasEnded();
      dialog.window.close();
      show(2 * patienceMs);
    };
    const prepare = (page: PageSession) => {
      clearTimeout(late);
      late = setTimeout(replace, patienceMs);
      page.addScript({
        world: WORLD,
        binding: BINDING,
        source,
        hear: (text) => hear(JSON.parse(text)),
      });
    };
    const shape = { width: DIALOG_WIDTH, height: 160 };
    const dialog = open({ title, background, parent, ...shape, prepare });
    const hasEnded = dialog.window.on("closed", () => {
      clearTimeout(late);
      answer.resolve(undefined);
    });
  };
  show(PATIENCE_MS);
  return answer.promise;
}
