/** A paste so long reads better as a file of its own. */
const LONG_CHARACTERS = 5_000;
const LONG_LINES = 80;

/** Every file that a drop or a paste carries. */
export function filesOf(transfer: DataTransfer | null): File[] {
  if (!transfer) return [];
  const items = [...transfer.items].flatMap((item) =>
    item.kind === "file" ? (item.getAsFile() ?? []) : [],
  );
  return items.length > 0 ? items : [...transfer.files];
}

/** What the clipboard calls an image that is no file. */
export const CLIPBOARD_IMAGE = /^image\.\w+$/;

/**
 * As `filesOf`, without the image that spreadsheets and the like put beside copied words: it shows the same. The
 * words beside a copied file are its name or path.
 */
export function pastedFilesOf(transfer: DataTransfer): File[] {
  const words = transfer.getData("text/plain");
  return filesOf(transfer).filter(
    ({ name }) => words === "" || words.endsWith(name) || !CLIPBOARD_IMAGE.test(name),
  );
}

/** Says what became of a paste that `hasFilesOnly`, where only text can go. */
export const TEXT_ONLY =
  "Only text can go here. A message to an agent can carry pictures and files.";

export function hasFilesOnly(transfer: DataTransfer): boolean {
  return filesOf(transfer).length > 0 && transfer.getData("text/plain") === "";
}

export function dragHasFiles(transfer: DataTransfer | null): boolean {
  return transfer?.types.includes("Files") ?? false;
}

export function isLongPaste(text: string): boolean {
  return text.length >= LONG_CHARACTERS || text.split("\n").length >= LONG_LINES;
}

/** A clipboard image is always called "image.png". */
export function pastedName({ type }: Pick<File, "type">, place: number): string {
  const ending = type.split("/")[1] || "png";
  return `pasted-image-${place}.${ending === "jpeg" ? "jpg" : ending}`;
}

/** The next name that is free: files of an earlier visit to the composer may wait there still. */
export function nextName(
  count: { current: number },
  nameOf: (place: number) => string,
  waiting: readonly { name: string }[],
): string {
  count.current += 1;
  const name = nameOf(count.current);
  return waiting.some((file) => file.name === name) ? nextName(count, nameOf, waiting) : name;
}
