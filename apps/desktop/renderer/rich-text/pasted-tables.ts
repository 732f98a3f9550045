/** Longer cells belong to a page that is laid out as a table. */
const CELL_MAX_CHARS = 300;
const BETWEEN_CELLS = " | ";

/**
 * The editor has no tables, and would write their cells in one go: each row becomes a paragraph, as in an imported document,
 * but for those that lay out a page or frame a text. What comes from an editor of this window has none.
 */
export function rowsToParagraphs(html: string): string {
  if (html.includes("data-pm-slice") || !/<table\b/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  // From the innermost outwards: a cell can hold a table.
  for (const row of Array.from(body.querySelectorAll("tr")).reverse()) {
    const cells = [...row.cells];
    const isPage = cells.length === 1 || cells.some(({ textContent }) => textContent.trim().length > CELL_MAX_CHARS);
    row.replaceWith(...(isPage ? cells.map((cell) => renamed(cell, "div")) : [paragraphOf(cells)]));
  }
  const around = "table, thead, tbody, tfoot, caption";
  for (const element of Array.from(body.querySelectorAll(around)).reverse())
    element.replaceWith(renamed(element, "div"));
  return body.innerHTML;
}

function paragraphOf(cells: readonly Element[]): Element {
  const paragraph = document.createElement("p");
  for (const [index, cell] of cells.entries()) {
    for (const block of Array.from(cell.querySelectorAll("p, div, li, ul, ol, h1, h2, h3, h4, h5, h6")).reverse()) {
      block.replaceWith(...block.childNodes, " ");
    }
    paragraph.append(index > 0 ? BETWEEN_CELLS : "", ...cell.childNodes);
  }
  return paragraph;
}

function renamed(element: Element, name: string): Element {
  const other = document.createElement(name);
  other.append(...element.childNodes);
  return other;
}
