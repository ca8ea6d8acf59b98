/** Message boxes have this width and grow with their text. */
export const DIALOG_WIDTH = 440;

export const DIALOG_STYLE = `
* { box-sizing: border-box; }
body { margin: 0; background: var(--panel); color: var(--ink); cursor: default; user-select: none;
  font: 400 13px/20px var(--sans, system-ui, sans-serif); letter-spacing: -0.004em; text-wrap: pretty; }
main { width: ${DIALOG_WIDTH}px; padding: 20px; overflow-wrap: break-word; }
h1 { margin: 0; font-size: 14px; font-weight: 600; }
.warning h1 { color: var(--wait); }
p { margin: 6px 0 0; color: var(--muted); white-space: pre-wrap; user-select: text; }
h2 { margin: 14px 0 0; font: inherit; font-weight: 500; }
blockquote { max-height: 180px; margin: 6px 0 0; padding: 8px 10px; overflow-y: auto;
  border-radius: 7px; background: var(--raised); box-shadow: 0 0 0 1px var(--line);
  white-space: pre-wrap; user-select: text; }
input { width: 100%; height: 28px; margin-top: 14px; padding: 0 10px; border: 0; outline: 0;
  border-radius: 7px; color: inherit; background: var(--raised); font: inherit;
  box-shadow: 0 0 0 1px var(--line-strong); }
input:focus { box-shadow: 0 0 0 1px var(--focus), 0 0 0 4px color-mix(in srgb, var(--focus) 20%, transparent); }
footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
button { height: 28px; min-width: 72px; padding: 0 12px; border: 0; border-radius: 7px;
  color: var(--ink); background: var(--raised); box-shadow: 0 0 0 1px var(--line-strong);
  font: 500 12.5px/18px var(--sans, system-ui, sans-serif); letter-spacing: inherit; }
button:hover { background: linear-gradient(var(--hover), var(--hover)), var(--raised); }
button.default { color: var(--on-ink); background: var(--ink); box-shadow: none; }
button:focus-visible, blockquote:focus-visible { outline: 2px solid var(--focus); outline-offset: 2px; }
`;
