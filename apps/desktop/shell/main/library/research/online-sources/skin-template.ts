/** By which a wiki skin marks the template element that holds the article. */
const BODY_ID = 'id="MOE_SKIN_TEMPLATE_BODYCONTENT"';
const MOST_NESTED = 32;

interface TemplateElement {
  start: number;
  /** Where its closing tag begins. */
  close: number;
}

/**
 * Puts the article in place of the template that holds it, and likewise for templates within: whatever a template holds
 * is no part of the page's text. All other pages stay as they are.
 */
export function unpackMoeSkinTemplate(html: string): string {
  const id = html.indexOf(BODY_ID);
  if (id === -1) return html;
  const { elements, openings } = templatesOf(html);
  const start = openings.findLast((opening) => opening <= id);
  const outer = elements.find((element) => element.start === start);
  const isItsId = outer !== undefined && html.indexOf(">", outer.start) > id;
  if (!isItsId || html.indexOf(">", outer.close) === -1) return html;

  const nested = elements.filter((element) => element.start > outer.start && element.close < outer.close);
  nested.sort((a, b) => a.start - b.start);
  const tags = [outer, ...nested.slice(0, MOST_NESTED)].flatMap((element) => [element.start, element.close]);
  let kept = "";
  let from = 0;
  for (const tag of tags.sort((a, b) => a - b)) {
    kept += html.slice(from, tag);
    from = html.indexOf(">", tag) + 1;
  }
  return kept + html.slice(from);
}

/** Templates in comments are none. */
function templatesOf(html: string): { elements: TemplateElement[]; openings: number[] } {
  const elements: TemplateElement[] = [];
  const openings: number[] = [];
  const unclosed: number[] = [];
  const token = /<!--|<(\/?)template(?![\w-])/gi;
  for (let found = token.exec(html); found; found = token.exec(html)) {
    const { index } = found;
    if (found[1] === undefined) {
      const end = html.indexOf("-->", index);
      if (end === -1) break;
      token.lastIndex = end;
    } else if (found[1] === "") {
      openings.push(index);
      unclosed.push(index);
    } else {
      const start = unclosed.pop();
      if (start !== undefined) elements.push({ start, close: index });
    }
  }
  return { elements, openings };
}
