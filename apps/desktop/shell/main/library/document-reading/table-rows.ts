/** Longer cells belong to a page that is laid out as a table. */
export const CELL_MAX_CHARS = 300;
export const BETWEEN_CELLS = " | ";

/** Makes one paragraph of each table row: "林晚 | 十七 | 北境". */
export function createTableRows(paragraphs: string[]) {
  /** Of each open row, where the paragraphs of its cells begin. */
  const openRows: number[][] = [];

  const joinCells = (starts: readonly number[]) => {
    const cells = starts.map((start, at) => paragraphs.slice(start, starts[at + 1]).join(" "));
    if (cells.length < 2 || cells.some((cell) => cell.length > CELL_MAX_CHARS)) return;
    paragraphs.splice(starts[0] ?? 0, Number.POSITIVE_INFINITY, cells.join(BETWEEN_CELLS).trim());
  };

  return {
    visit(elementName: string, isEnd: boolean): void {
      if (elementName === "tr" && !isEnd) openRows.push([]);
      else if (elementName === "tr") joinCells(openRows.pop() ?? []);
      else if (!isEnd && /^t[dh]$/.test(elementName)) openRows.at(-1)?.push(paragraphs.length);
    },
  };
}
