export const FRAME_STYLE = `
* { box-sizing: border-box; }
svg { display: block; fill: none; stroke: currentColor; stroke-width: 1.75;
  stroke-linecap: round; stroke-linejoin: round; }
.spoken { position: fixed; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }

.buttons { position: fixed; top: 0; right: 0; display: flex; pointer-events: auto; }
.buttons[data-count="4"] { width: 146px; }
.buttons.at-left { right: auto; left: 0; }
.button { all: unset; flex: 1; display: grid; place-items: center; min-width: 40px; height: 100%; }
.buttons[data-count="4"] .button { min-width: 0; }
.button svg { box-sizing: content-box; width: 15px; height: 15px; padding: 6.5px; border-radius: 6px; }
.button:hover svg, .button[aria-expanded="true"] svg { background: var(--hover); }
.button:active svg { background: var(--press); }

@media print { .buttons, .outline { display: none; } }

.outline { position: fixed; inset: 0; border: 1px solid var(--line-strong); }
.edge { position: fixed; pointer-events: auto; }
.n, .s { left: 8px; right: 8px; height: 4px; cursor: ns-resize; }
.e, .w { top: 8px; bottom: 8px; width: 4px; cursor: ew-resize; }
.n, .ne, .nw { top: 0; } .s, .se, .sw { bottom: 0; }
.e, .ne, .se { right: 0; } .w, .nw, .sw { left: 0; }
.ne, .nw, .se, .sw { width: 8px; height: 8px; }
.ne, .sw { cursor: nesw-resize; } .nw, .se { cursor: nwse-resize; }

.menu { position: fixed; inset: auto; margin: 0; border: 0; padding: 4px; min-width: 180px;
  max-width: 360px; max-height: calc(100vh - 8px); overflow: hidden auto; pointer-events: auto;
  color: var(--ink); background: var(--raised); border-radius: 10px;
  box-shadow: 0 0 0 1px var(--line-strong), var(--shadow);
  font: 400 12.5px/18px var(--sans, system-ui, sans-serif); letter-spacing: -0.004em; cursor: default; user-select: none;
  animation: rise 160ms cubic-bezier(.2, .8, .2, 1); }
@keyframes rise { from { opacity: 0; transform: translateY(4px); } }
@media (prefers-reduced-motion: reduce) { .menu { animation: none; } }
.row { display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 8px;
  border-radius: 6px; }
.row[data-at], .row[aria-expanded="true"] { background: var(--hover); }
.row[aria-disabled="true"] { opacity: 0.4; }
.mark { flex: none; width: 14px; color: var(--muted); }
.mark svg, .more svg { width: 14px; height: 14px; }
.label { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.key { margin-left: 16px; color: var(--faint); }
.more { margin-right: -4px; color: var(--faint); }
.line { height: 1px; margin: 4px 8px; background: var(--line); }
`;
