const BLOCK = 512;

/** The bytes of one file in an archive, which is read to its end. */
export async function* fileInTar(
  archive: AsyncIterable<Buffer>,
  path: string,
): AsyncGenerator<Buffer> {
  let held: Buffer = Buffer.alloc(0);
  /** Bytes to come of the file, then of what lies before the next header. */
  let wanted = 0;
  let unwanted = 0;
  for await (const chunk of archive) {
    let piece = held.length > 0 ? Buffer.concat([held, chunk]) : chunk;
    while (wanted + unwanted > 0 ? piece.length > 0 : piece.length >= BLOCK) {
      if (wanted > 0) {
        const part = piece.subarray(0, wanted);
        yield part;
        wanted -= part.length;
        piece = piece.subarray(part.length);
      } else if (unwanted > 0) {
        const passed = Math.min(unwanted, piece.length);
        unwanted -= passed;
        piece = piece.subarray(passed);
      } else {
        const { name, size } = headerOf(piece);
        const padding = -size & (BLOCK - 1);
        wanted = name === path ? size : 0;
        unwanted = size - wanted + padding;
        piece = piece.subarray(BLOCK);
      }
    }
    held = piece;
  }
}

function headerOf(block: Buffer): { name: string; size: number } {
  const field = (start: number, end: number) =>
    block.toString("latin1", start, end).split("\0", 1)[0] ?? "";
  return { name: field(0, 100), size: Number.parseInt(field(124, 136).trim() || "0", 8) };
}
