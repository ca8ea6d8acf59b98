/** What stands side by side on paper, and what the edges of a cell take of that. */
const LINE_LETTERS = 70;
const EDGE_LETTERS = 2;
const POINTS = { usual: 11, least: 7 };
/** Longer words can be broken. */
const WORD_LETTERS = 12;
/** It has no width, and a line can end there. Word processors know no "wbr". */
const BREAK = "\u{200B}";

/**
 * Word processors make a column as wide as its longest word, and cut off what the paper has no place for. There long
 * words can be broken. Where that is not enough the words get smaller, and each column has its share of the line.
 */
export function fitPaper(table: HTMLTableElement): void {
  const rows = Array.from(table.rows, ({ cells }) => Array.from(cells));
  const words = (rows[0] ?? []).map((_, column) => longestWord(rows.map((cells) => cells[column])));
  if (lineOf(words) <= LINE_LETTERS) return;
  const columns = words.map((letters) => Math.min(letters, WORD_LETTERS));
  if (lineOf(columns) > LINE_LETTERS) narrow(table, rows, columns);
  else for (const cell of rows.flat()) breakWords(cell, WORD_LETTERS);
}

function narrow(table: HTMLTableElement, rows: HTMLTableCellElement[][], columns: number[]): void {
  const all = lineOf(columns);
  const points = Math.max(POINTS.least, Math.floor((POINTS.usual * LINE_LETTERS) / all));
  const line = (LINE_LETTERS * POINTS.usual) / points;
  Object.assign(table, { width: "100%", cellPadding: "2" });
  table.style.cssText = "table-layout: fixed";
  table.querySelector("colgroup")?.remove();
  for (const cells of rows) {
    for (const [column, cell] of cells.entries()) {
      const share = lineOf([columns[column] ?? 0]) / all;
      cell.width = `${Math.floor(100 * share)}%`;
      cell.style.fontSize = `${points}pt`;
      breakWords(cell, Math.max(1, Math.floor(share * line - EDGE_LETTERS)));
    }
  }
}

const lineOf = (columns: readonly number[]) =>
  columns.reduce((sum, letters) => sum + letters + EDGE_LETTERS, 0);

function longestWord(cells: readonly (Element | undefined)[]): number {
  const words = cells.flatMap((cell) => cell?.textContent.split(/\s+/) ?? []);
  return words.reduce((most, { length }) => Math.max(most, length), 0);
}

function breakWords(cell: Element, letters: number): void {
  for (const mark of cell.querySelectorAll("wbr")) mark.remove();
  cell.normalize();
  const stretch = new RegExp(`[!-~]{${letters}}(?=[!-~])`, "g");
  const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { currentNode: text } = texts;
    text.nodeValue = text.nodeValue?.replaceAll(stretch, `$&${BREAK}`) ?? "";
  }
}
