import { type MarkPalette, markShapes } from "@quillmere/brand/mark.ts";
import { LOCKUP, wordmarkColor, wordmarkCss, wordmarkTail } from "@quillmere/brand/wordmark.ts";

/** What a visit of the sign-in's address meant. */
export type CallbackOutcome =
  | { kind: "received" }
  | { kind: "cancelled"; error: string }
  /** It belongs to another sign-in. */
  | { kind: "stale" }
  | { kind: "unrecognised" };

type Tone = "done" | "wait" | "neutral";

interface ResultView {
  title: string;
  body: string;
  tone: Tone;
  /** A command to run again. */
  next?: string;
  /** The reason that the sign-in service gave. */
  detail?: string;
}

const MAX_DETAIL = 80;

/** The page that the browser shows when the sign-in's part there is over. Loads nothing. */
export function callbackPage(outcome: CallbackOutcome): string {
  const { title, body, tone, next, detail } = view(outcome);
  const lines = [
    `<h1>${escapeHtml(title)}</h1>`,
    `<p>${escapeHtml(body)}</p>`,
    detail && `<p>Reason given: <code>${escapeHtml(detail.slice(0, MAX_DETAIL))}</code></p>`,
    next && `<p>To try again, run</p>\n<pre><code>${escapeHtml(next)}</code></pre>`,
  ];
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light dark">
<meta name="robots" content="noindex">
<title>${escapeHtml(title)} | ${escapeHtml(LOCKUP.wordmark)}</title>
<style>${STYLE}</style>
</head>
<body>
<main>
${lockup()}
<section class="card ${tone}" role="status" aria-live="polite">
${GLYPH[tone]}
${lines.filter(Boolean).join("\n")}
</section>
</main>
</body>
</html>
`;
}

function view(outcome: CallbackOutcome): ResultView {
  switch (outcome.kind) {
    case "received":
      return {
        title: "Back to your terminal",
        body: "Your browser's part is done. The terminal finishes signing you in and confirms there. You can close this tab.",
        tone: "done",
      };
    case "cancelled":
      return outcome.error === "access_denied"
        ? {
            title: "Sign-in cancelled",
            body: "You chose Deny, so nothing was shared and the terminal is not signed in. You can close this tab.",
            tone: "neutral",
            next: "quillmere login",
          }
        : {
            title: "Sign-in did not finish",
            body: "The sign-in service stopped before granting access, so the terminal is not signed in.",
            tone: "wait",
            next: "quillmere login",
            detail: outcome.error,
          };
    case "stale":
      return {
        title: "This sign-in has expired",
        body: "It belongs to an earlier quillmere login that is no longer waiting. If a newer one is running, finish in the tab it opened. Otherwise start again.",
        tone: "wait",
        next: "quillmere login",
      };
    case "unrecognised":
      return {
        title: "Nothing to sign in here",
        body: "This address is where the terminal receives a sign-in, and this visit did not carry one. To sign in, start from the terminal.",
        tone: "neutral",
        next: "quillmere login",
      };
  }
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** The name with the mark in place of its first letter, drawn once for each colour scheme. */
function lockup(): string {
  return `<div class="lockup"><span class="spoken">${escapeHtml(LOCKUP.wordmark)}</span>${markSvg("light", "light")}${markSvg("dark", "dark")}<span aria-hidden="true">${escapeHtml(wordmarkTail())}</span></div>`;
}

function markSvg(palette: MarkPalette, className: string): string {
  const circles = markShapes(LOCKUP.cut, palette).map(
    ({ cx, cy, r, fill, stroke, strokeWidth }) => {
      const line = stroke ? ` stroke="${stroke}" stroke-width="${strokeWidth}"` : "";
      return `<circle cx="${cx}" cy="${cy}" r="${r}" fill="${fill}"${line}/>`;
    },
  );
  return `<svg class="${className}" viewBox="0 0 32 32" aria-hidden="true" focusable="false">${circles.join("")}</svg>`;
}

function glyph(strokes: string): string {
  return `<svg class="glyph" viewBox="0 0 24 24" aria-hidden="true" focusable="false"><circle cx="12" cy="12" r="9"/>${strokes}</svg>`;
}

const GLYPH: Record<Tone, string> = {
  done: glyph('<path class="check" d="M8 12.4l2.7 2.7L16 9.6"/>'),
  neutral: glyph('<path d="M9.2 9.2l5.6 5.6M14.8 9.2l-5.6 5.6"/>'),
  wait: glyph('<path d="M12 7.5v5.5"/><circle class="dot" cx="12" cy="16.2" r="0.6"/>'),
};

const { before, after, tracking } = LOCKUP.spacing.text;

const STYLE = `
:root {
  --ground: #f5f6f7; --panel: #ffffff; --line: #1b1c2017; --code: #f6f7f9;
  --ink: #1b1c20; --ink-2: #4a4c52; --ink-3: #5a5d65; --done: #1b7948; --wait: #965807;
  --wordmark: ${wordmarkColor("light")};
}
.dark { display: none; }
@media (prefers-color-scheme: dark) {
  :root {
    --ground: #1b1c1f; --panel: #222327; --line: #ebecef17; --code: #1d1e22;
    --ink: #ebecef; --ink-2: #c4c6cc; --ink-3: #aeb1b9; --done: #73d29b; --wait: #f2be62;
    --wordmark: ${wordmarkColor("dark")};
  }
  .dark { display: inline; }
  .light { display: none; }
}
body { margin: 0; background: var(--ground); color: var(--ink); font: 13.5px/1.55 system-ui, sans-serif; }
main { box-sizing: border-box; max-width: 380px; min-height: 100vh; margin: auto; padding: 24px 16px; display: flex; flex-direction: column; justify-content: center; }
.lockup { margin-bottom: 20px; font-size: 17px; line-height: 1; text-align: center; color: var(--wordmark); font-weight: ${LOCKUP.weight}; letter-spacing: ${wordmarkCss(tracking)}; }
.lockup svg { width: ${LOCKUP.markEm}em; height: ${LOCKUP.markEm}em; vertical-align: ${-LOCKUP.markDropEm}em; margin: 0 ${wordmarkCss(after)} 0 ${wordmarkCss(before)}; }
.spoken { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); white-space: nowrap; }
.card { padding: 24px; border: 1px solid var(--line); border-radius: 10px; background: var(--panel); }
.glyph { width: 24px; height: 24px; fill: none; stroke: currentColor; stroke-width: 1.5; stroke-linecap: round; stroke-linejoin: round; }
.glyph .dot { fill: currentColor; stroke: none; }
.done .glyph { color: var(--done); }
.wait .glyph { color: var(--wait); }
.neutral .glyph { color: var(--ink-3); }
.check { stroke-dasharray: 14; animation: draw 420ms cubic-bezier(0.2, 0.8, 0.2, 1) 120ms backwards; }
@keyframes draw { from { stroke-dashoffset: 14; } }
@media (prefers-reduced-motion: reduce) { .check { animation: none; } }
h1 { margin: 12px 0 4px; font-size: 16px; font-weight: 600; }
p { margin: 8px 0 0; color: var(--ink-2); }
code { font: 12.5px ui-monospace, Menlo, Consolas, monospace; overflow-wrap: anywhere; }
pre { margin: 8px 0 0; padding: 8px 12px; border-radius: 6px; background: var(--code); color: var(--ink); user-select: all; }
`;
