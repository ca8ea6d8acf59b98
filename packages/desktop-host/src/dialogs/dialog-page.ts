import type { browserKeys } from "../frame/browser-keys-page.ts";

export interface DialogSettings {
  binding: string;
  isMac: boolean;
  style: string;
  kind: "question" | "information" | "warning";
  message: string;
  detail: string;
  quote?: { heading: string; text: string };
  buttons: string[];
  defaultButton: number;
  /** A line to type in, with what stands in it at first. */
  field?: string;
}

/** What a dialog's page tells the host. */
export type DialogMessage =
  | { is: "drawn"; width: number; height: number }
  | { is: "button"; button: number; field: string }
  | { is: "closed" };

/**
 * Draws a message box into an empty page. The browser runs its source text: it uses nothing from
 * outside.
 */
export function dialogPage(
  settings: DialogSettings,
  parts: { browserKeys: typeof browserKeys },
): void {
  const binding: unknown = Reflect.get(window, settings.binding);
  const tell = (message: DialogMessage) => {
    if (typeof binding === "function") binding(JSON.stringify(message));
  };
  const isBrowserKey = parts.browserKeys(settings.isMac);
  const field = document.createElement("input");

  function element(tag: string, className: string, text = ""): HTMLElement {
    const made = document.createElement(tag);
    made.className = className;
    made.textContent = text;
    return made;
  }

  function answer(button: number): void {
    tell({ is: "button", button, field: field.value });
  }

  function buttonOf(label: string, at: number): HTMLElement {
    const button = element("button", at === settings.defaultButton ? "default" : "", label);
    button.addEventListener("click", () => answer(at));
    return button;
  }

  function draw(): void {
    const style = new CSSStyleSheet();
    style.replaceSync(settings.style);
    document.adoptedStyleSheets = [style];
    const box = element("main", settings.kind);
    box.role = "alertdialog";
    const message = element("h1", "", settings.message);
    const detail = element("p", "", settings.detail);
    message.id = "message";
    detail.id = "detail";
    box.setAttribute("aria-labelledby", "message");
    box.setAttribute("aria-describedby", "detail");
    box.append(message);
    if (settings.detail) box.append(detail);
    if (settings.quote) {
      const heading = element("h2", "", settings.quote.heading);
      const quote = element("blockquote", "", settings.quote.text);
      heading.id = "quoted";
      quote.setAttribute("aria-labelledby", "quoted");
      // Keys scroll it, too.
      quote.tabIndex = 0;
      box.append(heading, quote);
    }
    if (settings.field !== undefined) {
      field.value = settings.field;
      field.spellcheck = false;
      field.setAttribute("aria-labelledby", "message");
      box.append(field);
    }
    const buttons = element("footer", "");
    // The first button is the one that goes on: it stands at the right end.
    buttons.append(...settings.buttons.map(buttonOf).reverse());
    box.append(buttons);
    document.body.replaceChildren(box);
    (field.isConnected ? field : buttons.querySelector<HTMLElement>(".default"))?.focus();
    const { width, height } = box.getBoundingClientRect();
    // A window may be larger than its page.
    tell({
      is: "drawn",
      width: Math.ceil(width) + Math.max(0, outerWidth - innerWidth),
      height: Math.ceil(height) + Math.max(0, outerHeight - innerHeight),
    });
  }

  window.addEventListener("keydown", (event) => {
    if (event.isComposing) return;
    if (event.key === "Escape") tell({ is: "closed" });
    else if (event.key === "Enter" && !(event.target instanceof HTMLButtonElement)) {
      answer(settings.defaultButton);
    } else if (!isBrowserKey(event)) return;
    event.preventDefault();
  });
  window.addEventListener("contextmenu", (event) => {
    if (event.target !== field) event.preventDefault();
  });
  document.addEventListener("DOMContentLoaded", draw);
}
