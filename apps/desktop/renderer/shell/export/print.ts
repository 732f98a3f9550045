import { BETWEEN_CHAPTERS } from "./plain-manuscript";

/** The browser takes seconds to lay out a million characters on paper, in which the window does not answer. */
const MAX_CHARS_PER_PRINT = 1_000_000;

/** No part ends inside a chapter. */
export function printableParts(chapters: readonly string[]): string[] {
  const parts: string[][] = [[]];
  let length = 0;
  for (const chapter of chapters) {
    if (length > 0 && length + chapter.length > MAX_CHARS_PER_PRINT) {
      parts.push([]);
      length = 0;
    }
    parts.at(-1)?.push(chapter);
    length += chapter.length;
  }
  return parts.map((part) => part.join(BETWEEN_CHAPTERS));
}

let shownFrame: HTMLIFrameElement | undefined;

/** Opens the browser's print dialog for a text; `title` is the name that it proposes for a PDF. */
export function printText(title: string, text: string): void {
  shownFrame?.remove();
  const frame = document.createElement("iframe");
  // A frame that is not displayed prints nothing.
  Object.assign(frame.style, { position: "fixed", insetInlineStart: "-200vw", width: "210mm", border: "0" });
  frame.ariaHidden = "true";
  frame.tabIndex = -1;
  document.body.append(frame);
  shownFrame = frame;
  const { contentDocument: page, contentWindow: view } = frame;
  if (!page || !view) throw new Error("The browser refused a page to print");
  // The proposed name is the title of the window's own page.
  const windowTitle = document.title;
  page.title = document.title = title;
  const style = page.createElement("style");
  style.textContent = PAPER;
  page.head.append(style);
  // As one block, the browser would be minutes at it.
  for (const line of text.split("\n")) {
    const block = page.createElement("p");
    block.textContent = `${line}\n`;
    page.body.append(block);
  }
  view.addEventListener("afterprint", () => {
    document.title = windowTitle;
    frame.remove();
  });
  view.print();
}

const PAPER = `
  @page { margin: 2rem; @top-center { content: ""; } }
  body { margin: 0; font-family: serif; line-height: 1.6; overflow-wrap: anywhere; white-space: pre-wrap; }
  p { margin: 0; }
  @media screen { body { display: none; } }
`;
