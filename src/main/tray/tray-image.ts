import { crc32, deflateSync } from "node:zlib";
import { cutForPx, MARK, type MarkCut, type MarkShape, markShapes } from "@quillmere/brand/mark.ts";

/** The tray shows the mark 16 points wide, on screens of one and of two pixels a point. */
const TRAY_POINTS = 16;
const SCALES = [1, 2];
/** Points tested in each direction of a pixel, for soft edges. */
const SAMPLES = 4;
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

export function trayIconImages(): { scale: number; png: Uint8Array }[] {
  const cut = cutForPx(TRAY_POINTS);
  return SCALES.map((scale) => {
    const size = TRAY_POINTS * scale;
    return { scale, png: encodePng(size, size, templateRgba(size, cut)) };
  });
}

/** The mark as black pixels whose alpha is the ink: the desktop gives them their colour. */
export function templateRgba(size: number, cut: MarkCut): Uint8Array {
  if (!isPixelCount(size)) {
    throw new Error(`templateRgba: the size must be a positive integer, not ${size}`);
  }
  const shapes = markShapes(cut, "light");
  const rgba = new Uint8Array(size * size * 4);
  for (let pixel = 0; pixel < size * size; pixel++) {
    const covered = inkOfPixel(shapes, pixel % size, Math.floor(pixel / size), MARK.viewBox / size);
    rgba[pixel * 4 + 3] = Math.round((255 * covered) / SAMPLES ** 2);
  }
  return rgba;
}

/** How many of the pixel's sample points lie in ink. `span` is one pixel in units of the mark. */
function inkOfPixel(shapes: MarkShape[], column: number, row: number, span: number): number {
  let covered = 0;
  for (let i = 0; i < SAMPLES; i++) {
    for (let j = 0; j < SAMPLES; j++) {
      const x = (column + (i + 0.5) / SAMPLES) * span;
      const y = (row + (j + 0.5) / SAMPLES) * span;
      if (shapes.some((shape) => inInk(shape, x, y))) covered++;
    }
  }
  return covered;
}

function inInk(shape: MarkShape, x: number, y: number): boolean {
  const distance = Math.hypot(x - shape.cx, y - shape.cy);
  const isFilled = shape.fill !== "none" && distance <= shape.r;
  return isFilled || Math.abs(distance - shape.r) <= (shape.strokeWidth ?? -1) / 2;
}

/** Eight-bit RGBA, not interlaced. */
export function encodePng(width: number, height: number, rgba: Uint8Array): Uint8Array {
  if (!isPixelCount(width) || !isPixelCount(height)) {
    throw new Error(`encodePng: the size must be positive integers, not ${width} x ${height}`);
  }
  const expected = width * height * 4;
  if (rgba.length !== expected) {
    throw new Error(
      `encodePng: ${width} x ${height} RGBA is ${expected} bytes, not ${rgba.length}`,
    );
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 6, 0, 0, 0], 8);
  const rows = Buffer.alloc(height * (1 + width * 4));
  for (let row = 0; row < height; row++) {
    rows.set(rgba.subarray(row * width * 4, (row + 1) * width * 4), row * (1 + width * 4) + 1);
  }
  return Buffer.concat([
    PNG_SIGNATURE,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(rows)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function chunk(type: string, content: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type, "ascii"), content]);
  const framed = Buffer.alloc(body.length + 8);
  framed.writeUInt32BE(content.length, 0);
  framed.set(body, 4);
  framed.writeUInt32BE(crc32(body), body.length + 4);
  return framed;
}

function isPixelCount(value: number): boolean {
  return Number.isInteger(value) && value > 0;
}
