/** The colours of what the host draws itself, as the app's own pages have them. */
export const HOST_STYLE = `
:host, :root {
  --ink: #1b1c20; --muted: #5a5d65; --faint: #676a73;
  --panel: #ffffff; --raised: #ffffff; --on-ink: #ffffff;
  --line: #1b1c2017; --line-strong: #1b1c2029;
  --hover: #1b1c200d; --press: #1b1c2017; --focus: #5b5bd6;
  --wait: #965807; --wait-tint: #fff0d4; --run: #1566c5; --run-tint: #e7f1fe;
  --shadow: 0 1px 2px #1b1c200f, 0 8px 24px -6px #1b1c2029;
  color-scheme: light;
}
@media (prefers-color-scheme: dark) {
  :host, :root {
    --ink: #ebecef; --muted: #aeb1b9; --faint: #a0a3ac;
    --panel: #222327; --raised: #2d2e34; --on-ink: #1b1c1f;
    --line: #ebecef17; --line-strong: #ebecef2b;
    --hover: #ebecef0f; --press: #ebecef1a; --focus: #8f8ff0;
    --wait: #f2be62; --wait-tint: #45351c; --run: #82bcfc; --run-tint: #23374f;
    --shadow: 0 1px 2px #0004, 0 10px 28px -6px #0009;
    color-scheme: dark;
  }
}
`;
