import { inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { encodePng, templateRgba, trayIconImages } from "./tray-image.ts";

function alphasOfRow(rgba: Uint8Array, size: number, row: number): number[] {
  return Array.from({ length: size }, (_, column) => rgba[(row * size + column) * 4 + 3] ?? -1);
}

test("the small mark is a soft ring around a disc", () => {
  const rgba = templateRgba(16, "ring");
  expect(alphasOfRow(rgba, 16, 0)).toEqual([
    0, 0, 0, 0, 48, 159, 223, 255, 255, 223, 159, 48, 0, 0, 0, 0,
  ]);
  expect(alphasOfRow(rgba, 16, 7)).toEqual([
    255, 255, 255, 0, 0, 96, 255, 255, 255, 255, 96, 0, 0, 255, 255, 255,
  ]);
  expect(rgba.filter((_, i) => i % 4 !== 3).every((colour) => colour === 0)).toBe(true);
});

test("a picture is written as its rows, each with the plain filter in front", () => {
  const png = Buffer.from(encodePng(1, 2, new Uint8Array([1, 2, 3, 4, 5, 6, 7, 8])));
  const idat = png.indexOf("IDAT");
  const length = png.readUInt32BE(idat - 4);
  expect([...inflateSync(png.subarray(idat + 4, idat + 4 + length))]).toEqual([
    0, 1, 2, 3, 4, 0, 5, 6, 7, 8,
  ]);
  expect(png.subarray(-4).toString("hex")).toBe("ae426082");
});

test("the tray gets one picture for each scale", () => {
  const widths = trayIconImages().map(({ scale, png }) => [
    scale,
    Buffer.from(png).readUInt32BE(16),
  ]);
  expect(widths).toEqual([
    [1, 16],
    [2, 32],
  ]);
});

test("bad sizes are refused with their numbers", () => {
  expect(() => templateRgba(1.5, "dots")).toThrow("must be a positive integer, not 1.5");
  expect(() => encodePng(2, 2, new Uint8Array(15))).toThrow("2 x 2 RGBA is 16 bytes, not 15");
});
