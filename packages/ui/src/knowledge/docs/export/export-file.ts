import { docText } from "./doc-text.ts";
import { type ExportLinks, expandRefs } from "./expand-refs.ts";
import { pageHtml, wordHtml } from "./pages.ts";

export const FORMATS = [
  { format: "pdf", label: "PDF", detail: "Print, then save as PDF" },
  { format: "word", label: "Word", detail: ".doc" },
  { format: "md", label: "Markdown", detail: ".md" },
  { format: "html", label: "Web page", detail: ".html" },
  { format: "txt", label: "Plain text", detail: ".txt" },
] as const;

export type ExportFormat = (typeof FORMATS)[number]["format"];

export interface ExportFile {
  name: string;
  /** Its media type. */
  type: string;
  content: string;
}

/** Without it a word processor takes a page with a few dashes for source code. */
const BYTE_ORDER_MARK = "\u{FEFF}";

/** The doc as a file, with the names in it as the person reads them. */
export function exportFile(
  format: Exclude<ExportFormat, "pdf">,
  title: string,
  markdown: string,
  links: ExportLinks,
): ExportFile {
  const text = expandRefs(markdown, links);
  switch (format) {
    case "md":
      return file(title, "md", "text/markdown;charset=utf-8", `# ${title}\n\n${text}\n`);
    case "html":
      return file(title, "html", "text/html;charset=utf-8", pageHtml(title, text));
    case "word":
      return file(title, "doc", "application/msword", BYTE_ORDER_MARK + wordHtml(title, text));
    case "txt":
      return file(title, "txt", "text/plain;charset=utf-8", `${title}\n\n${docText(text)}\n`);
  }
}

const file = (title: string, extension: string, type: string, content: string): ExportFile => ({
  name: fileName(title, extension),
  type,
  content,
});

/** "Café Notes: Q3 plan" gives "cafe-notes-q3-plan.md". */
export function fileName(title: string, extension: string): string {
  const name = title
    .normalize("NFKD")
    .replaceAll(/[^\w\s-]/g, "")
    .trim()
    .replaceAll(/\s+/g, "-")
    .slice(0, 80)
    .toLowerCase();
  return `${name || "doc"}.${extension}`;
}
