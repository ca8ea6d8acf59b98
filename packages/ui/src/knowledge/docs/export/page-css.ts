/** A quiet page. Word processors read it too, so it keeps to what they know. */
export const PAGE_CSS = `
body {
  max-width: 46rem; margin: 2.5rem auto; padding: 0 1.5rem; color: #1a1a1a;
  font-size: 11pt; line-height: 1.6;
}
body, h1, h2, h3 {
  font-family: -apple-system, BlinkMacSystemFont, "Segoe UI", Helvetica, Arial, sans-serif;
}
h1 { margin: 0 0 0.6em; font-size: 1.9em; line-height: 1.2; }
h2 { margin: 1.4em 0 0.5em; font-size: 1.4em; }
h3 { margin: 1.2em 0 0.4em; font-size: 1.15em; }
p, ul, ol, blockquote, pre, table { margin: 0.7em 0; }
a { color: #3b5bdb; }
code {
  padding: 0.1em 0.3em; border-radius: 3px; background: #f1f1f3;
  font-family: ui-monospace, SFMono-Regular, Menlo, monospace; font-size: 0.9em;
}
pre { padding: 0.8em 1em; border-radius: 6px; background: #f6f6f8; overflow-x: auto; }
pre code { padding: 0; background: none; }
blockquote { margin-left: 0; padding-left: 1em; border-left: 3px solid #d0d0d6; color: #555; }
table { border-collapse: collapse; }
th, td { padding: 0.35em 0.6em; border: 1px solid #d0d0d6; text-align: left; vertical-align: top; }
ul[data-type="taskList"] { padding-left: 0; list-style: none; }
ul[data-type="taskList"] li { display: flex; gap: 0.5em; }
ul[data-type="taskList"] li > label { flex-shrink: 0; }
@page { margin: 18mm 16mm; @top-left { content: ""; } @bottom-left { content: ""; } }
hr { margin: 1.5em 0; border: 0; border-top: 1px solid #d0d0d6; }
`;

/** What only browsers know: nothing scrolls sideways on paper, and some words are read from the right. */
export const BROWSER_CSS = `
code { direction: ltr; unicode-bidi: isolate; }
:not(pre) > code { white-space: pre-wrap; }
ul[data-type="taskList"] { padding: 0; }
table[dir="rtl"] { margin-left: auto; }
blockquote[dir="rtl"] { padding: 0 1em 0 0; border: 0 solid #d0d0d6; border-right-width: 3px; }
@media print {
  body { overflow-wrap: break-word; }
  pre { white-space: pre-wrap; }
}
`;
