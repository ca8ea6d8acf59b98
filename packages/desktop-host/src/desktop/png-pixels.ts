import { lateModules } from "../late-modules.ts";

export interface Pixels {
  width: number;
  height: number;
  /** Red, green, blue and alpha of each pixel, rows from the top. */
  rgba: Uint8Array;
}

const SIGNATURE_BYTES = 8;

/** The pixels of a PNG file with 8-bit colours and alpha, as tray icons have. */
export function pngPixels(png: Uint8Array): Pixels {
  const file = Buffer.from(png);
  const header = chunks(file).find(({ type }) => type === "IHDR")?.content;
  if (header?.[8] !== 8 || header[9] !== 6 || header[12] !== 0) {
    throw new Error("The picture is no PNG with 8-bit colours and alpha.");
  }
  const width = header.readUInt32BE(0);
  const height = header.readUInt32BE(4);
  const packed = chunks(file).filter(({ type }) => type === "IDAT");
  const filtered = lateModules.zlib.inflateSync(
    Buffer.concat(packed.map(({ content }) => content)),
  );
  return { width, height, rgba: unfilter(filtered, width * 4, height) };
}

function chunks(file: Buffer): { type: string; content: Buffer }[] {
  const found = [];
  for (let at = SIGNATURE_BYTES; at + 12 <= file.length; ) {
    const length = file.readUInt32BE(at);
    const type = file.toString("latin1", at + 4, at + 8);
    found.push({ type, content: file.subarray(at + 8, at + 8 + length) });
    at += length + 12;
  }
  return found;
}

/** Each row holds differences to its neighbours, of the kind that its first byte names. */
function unfilter(filtered: Uint8Array, rowBytes: number, height: number): Uint8Array {
  const pixels = new Uint8Array(rowBytes * height);
  const at = (row: number, column: number) =>
    row < 0 || column < 0 ? 0 : (pixels[row * rowBytes + column] ?? 0);
  for (let row = 0; row < height; row += 1) {
    const start = row * (rowBytes + 1);
    for (let column = 0; column < rowBytes; column += 1) {
      const left = at(row, column - 4);
      const up = at(row - 1, column);
      const guess = predicted(filtered[start], left, up, at(row - 1, column - 4));
      pixels[row * rowBytes + column] = (filtered[start + 1 + column] ?? 0) + guess;
    }
  }
  return pixels;
}

function predicted(filter: number | undefined, left: number, up: number, corner: number): number {
  if (filter === 1) return left;
  if (filter === 2) return up;
  if (filter === 3) return (left + up) >> 1;
  if (filter !== 4) return 0;
  const sum = left + up - corner;
  const toLeft = Math.abs(sum - left);
  const toUp = Math.abs(sum - up);
  const toCorner = Math.abs(sum - corner);
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}
