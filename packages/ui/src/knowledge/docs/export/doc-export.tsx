import { ChevronDown, Download } from "lucide-react";
import { QuietButton } from "../../../controls/button.tsx";
import { focusReturn } from "../../../keyboard/focus-return.ts";
import { webLink } from "../../../links/hrefs.ts";
import { ActionMenu } from "../../../menus/action-menu.tsx";
import { useDocsHost } from "../host.tsx";
import { useDocRefsState } from "../references/lookups.ts";
import { expandRefs } from "./expand-refs.ts";
import { type ExportFile, type ExportFormat, exportFile, FORMATS } from "./export-file.ts";
import { pageHtml } from "./pages.ts";

/** A dialog that never says that it closed keeps its page so long. */
const PRINT_MS = 60_000;
const SOON_MS = 1_000;

/** Takes the doc out of the app, as the person reads it. */
export function DocExport({ title, text }: { title: string; text: string }) {
  const { linkTo = webLink } = useDocsHost();
  const refs = useDocRefsState();
  const links = { refs, linkTo: (path: string) => linkTo(path) ?? webLink(path) };
  const choose = (format: ExportFormat) => {
    if (format === "pdf") printPage(title, pageHtml(title, expandRefs(text, links)));
    else download(exportFile(format, title, text, links));
  };
  const entries = FORMATS.map(({ format, label, detail }) => ({
    label,
    keys: detail,
    onSelect: () => choose(format),
  }));
  return (
    <ActionMenu
      align="end"
      label="Export as"
      entries={entries}
      trigger={
        <QuietButton>
          <Download size={14} />
          <span>Export</span>
          <ChevronDown size={12} />
        </QuietButton>
      }
    />
  );
}

function download({ name, type, content }: ExportFile): void {
  const address = URL.createObjectURL(new Blob([content], { type }));
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(address), SOON_MS);
}

/** Opens the system's print dialog for this page alone. It calls a PDF as the window is called. */
function printPage(name: string, html: string): void {
  const { title } = document;
  document.title = name;
  const frame = document.createElement("iframe");
  frame.ariaHidden = "true";
  Object.assign(frame.style, { position: "fixed", inset: "auto 0 0 auto", border: "0" });
  frame.width = "0";
  frame.height = "0";
  frame.srcdoc = html;
  frame.addEventListener("load", () => {
    const { contentWindow: page } = frame;
    const giveFocusBack = focusReturn();
    const end = () => {
      if (!frame.isConnected) return;
      document.title = title;
      frame.blur();
      giveFocusBack();
      setTimeout(() => frame.remove(), SOON_MS);
    };
    if (!page) return end();
    page.addEventListener("afterprint", end, { once: true });
    setTimeout(end, PRINT_MS);
    page.focus();
    page.print();
  });
  document.body.append(frame);
}
